import { useLocalStorage } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed } from 'vue';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import type { AgentRunDTO } from '../../../types/agent_contract';
import { useAgentChoices } from './choices';
import { useAgentConversations } from './conversations';
import { useAgentProviders } from './providers';
import { isBlocking, runPhase } from './run_phase';
import { newAgentState } from './state';
import { useAgentTasks } from './tasks';

/** Of the panel beside a screen, in pixels; a narrow window leaves less. */
export const PANEL_WIDTH = { min: 360, usual: 480, max: 640 };

/** All that the page knows of the agent, and does with it; the panel, beside a screen or as a screen, draws it. */
export const useAgentSession = defineStore('agentSession', () => {
  const state = newAgentState();
  const panelWidth = useLocalStorage('AGENT_PANEL_WIDTH', PANEL_WIDTH.usual);

  const activeConversation = computed(() =>
    [...state.conversations, ...state.archivedConversations].find(
      ({ id }) => id === state.activeConversationId,
    ),
  );
  /** It is only read. */
  const viewingArchived = computed(() => activeConversation.value?.archived === 1);
  const activeRun = computed(() => state.runsById.get(state.activeRunId));
  const activePhase = computed(() => runPhase(activeRun.value));
  /** Of the active conversation, as far as they are read, oldest first. */
  const conversationRuns = computed(() =>
    (state.runsByConversation.get(state.activeConversationId) ?? [])
      .map((id) => state.runsById.get(id))
      .filter((run): run is AgentRunDTO => run !== undefined),
  );
  const activeBlockingRun = computed(() => conversationRuns.value.findLast(isBlocking));
  /** A run of the active conversation is in progress. */
  const isStreaming = computed(() => activeBlockingRun.value !== undefined);
  /** A run of the active conversation is in progress, or could go on: it takes no new task. */
  const isActive = computed(() => isStreaming.value || activePhase.value === 'interrupted');
  /** What the active run waits for. */
  const activeApproval = computed(() =>
    state.snapshotsByRun.get(state.activeRunId)?.approvals.find(({ status }) => status === 'pending'),
  );
  /** The runs of all conversations that wait for the person. */
  const waitingRuns = computed(() =>
    [...state.runsById.values()].filter(({ status }) => status === 'waiting_approval'),
  );

  const permissionModes = computed(() => state.contract?.permissionModes ?? []);
  /** In UTF-16 units. */
  const maxTaskLength = computed(() => state.contract?.limits.taskChars ?? AGENT_LIMITS.taskChars);

  /** The text not sent yet of the active conversation. */
  const draft = computed({
    get: () => state.drafts.get(state.activeConversationId) ?? '',
    set: (text) => void state.drafts.set(state.activeConversationId, text),
  });

  /** Reads everything once; after a failure, once more. */
  async function bootstrap(): Promise<void> {}

  /** Brings the steps of a run that comes into sight, unless they are there. */
  async function loadRun(_runId: string): Promise<void> {}

  function togglePanel(): void {
    state.panelOpen = !state.panelOpen;
  }

  function closePanel(): void {
    state.panelOpen = false;
  }

  /** Opens the panel on the run's conversation, with what it waits for in sight. */
  async function revealApproval(_runId: string): Promise<void> {}

  return {
    state,
    panelWidth,
    activeConversation,
    viewingArchived,
    activeRun,
    activePhase,
    conversationRuns,
    activeBlockingRun,
    isStreaming,
    isActive,
    activeApproval,
    waitingRuns,
    permissionModes,
    maxTaskLength,
    draft,
    bootstrap,
    loadRun,
    togglePanel,
    closePanel,
    revealApproval,
    ...useAgentProviders(state),
    ...useAgentTasks(),
    ...useAgentConversations(),
    ...useAgentChoices(),
  };
});
