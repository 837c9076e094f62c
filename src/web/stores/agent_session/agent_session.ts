import { useLocalStorage } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { AgentStartResult } from '../../../types/agent_contract';
import { NO_ANSWER } from '../../../types/service_result';
import { awaitKeys } from '../../focus/awaited';
import { useActiveConversation } from './active_conversation';
import { dataOf, read, useAgentCalls } from './calls';
import { useAgentConversations } from './conversations';
import { useAgentDrafts } from './drafts';
import { useAgentPermissions } from './permissions';
import { useAgentProviders } from './providers';
import { useAgentResources } from './resources';
import { isBlocking } from './run_phase';
import { useAgentRuns } from './runs';
import { newAgentState } from './state';
import { useAgentTasks } from './tasks';

/** The width in pixels of the agent's panel beside a screen. A narrow window leaves less. */
export const PANEL_WIDTH = { min: 360, usual: 480, max: 640 };
/**
 * How many of the latest runs are read first. They include the ones that were left waiting when the program
 * last ended.
 */
const RUNS_AT_FIRST = 200;

/**
 * All that the page knows of the agent and does with it. The agent's panel draws this, beside a screen or as
 * a screen of its own.
 */
export const useAgentSession = defineStore('agentSession', () => {
  const { agent } = window;
  const state = newAgentState();
  const panelWidth = useLocalStorage('AGENT_PANEL_WIDTH', PANEL_WIDTH.usual);
  const calls = useAgentCalls(state, catchUp);
  const runs = useAgentRuns(state, calls);
  const active = useActiveConversation(state);
  const detachStart = () => tasks.detachStart();
  const resources = useAgentResources(state, { calls, active, detachStart });
  const conversations = useAgentConversations(state, { calls, runs, active, resources, detachStart });
  const providers = useAgentProviders(state, calls, active);
  const permissions = useAgentPermissions(state, calls);
  const { readDrafts } = useAgentDrafts(state);
  const tasks = useAgentTasks(state, {
    calls,
    runs,
    active,
    permissionMode: permissions.permissionMode,
    choices,
    showStarted,
  });
  let isListening = false;

  const unfinishedRuns = computed(() => [...state.runsById.values()].filter(isBlocking));
  /** The runs of all conversations that wait for the person. */
  const waitingRuns = computed(() =>
    unfinishedRuns.value.filter(({ status }) => status === 'waiting_approval'),
  );
  const isAtWork = computed(() => unfinishedRuns.value.length > waitingRuns.value.length);

  /** What is typed for the active conversation and not sent yet. */
  const draft = computed({
    get: () => state.drafts.get(state.activeConversationId) ?? '',
    set: (text) => void state.drafts.set(state.activeConversationId, text),
  });

  /** Reads what the panel needs at first, until that has worked once. */
  async function bootstrap(): Promise<void> {
    if (state.available || state.loading) return;
    state.loading = true;
    state.error = undefined;
    let lastWritten: string | undefined;
    if (!isListening) window.agent_callbacks.on(runs.acceptEvent);
    isListening = true;
    const parts = await Promise.all([
      providers.refreshProvider(),
      resources.refreshAvailableResources(),
      calls.attempt(async () => {
        await conversations.reloadConversations();
        const { items } = dataOf(await read(() => agent.list(RUNS_AT_FIRST)));
        for (const run of items) state.runsById.set(run.id, run);
        lastWritten = await readDrafts();
        return true;
      }),
    ]);
    state.available = parts.every((isRead) => isRead === true);
    const [latest] = state.conversations;
    // Whoever was writing goes on where they were. The new conversation, whose id is empty, is shown already.
    const first = state.conversations.find(({ id }) => id === lastWritten) ?? latest;
    if (state.available && first && lastWritten !== '') await conversations.selectConversation(first.id);
    state.loading = false;
  }

  /** Called when a call got no answer. Reads everything again as soon as there are answers. */
  async function catchUp(): Promise<void> {
    const isRead = await calls.attempt(async () => {
      await conversations.reloadConversations();
      return true;
    });
    await runs.reloadUnfinished();
    if (isRead && state.error?.code === NO_ANSWER) state.error = undefined;
  }

  /** The settings for a new task; undefined while none can start. */
  function choices() {
    const provider = providers.activeProvider.value;
    const isChanging = state.providerSelectionPending || state.permissionModePending;
    const isReady = state.available && !isChanging && permissions.permissionMode.value !== undefined;
    if (!isReady || !provider || providers.isLocked(provider)) return undefined;
    const modelId = providers.selectedModelId.value;
    return {
      ...(modelId && { modelId }),
      platformCapabilities: permissions.webAccessEnabled.value
        ? ['knowledge.web.search' as const, 'knowledge.web.fetch' as const]
        : [],
    };
  }

  function showStarted({ conversation, run }: AgentStartResult, isShown: boolean): void {
    const { id } = conversation;
    conversations.upsertConversation(conversation);
    // A new conversation has no older runs to read.
    if (!state.runsByConversation.has(id) && !run.parentRunId) state.runsByConversation.set(id, []);
    runs.upsertRun(run);
    if (!isShown) return;
    state.activeConversationId = id;
    resources.stayWith(run);
  }

  function togglePanel(): void {
    if (state.panelOpen) closePanel();
    else state.panelOpen = true;
  }

  function closePanel(): void {
    tasks.cancelPendingPreparation();
    state.panelOpen = false;
  }

  /** Whether the person still waits for what they last asked to see. */
  const isRevealAwaited = shallowRef(awaitKeys());

  /** Shows what a run waits for, even if another conversation is open. */
  async function revealApproval(runId: string): Promise<void> {
    const id = state.runsById.get(runId)?.conversationId;
    if (!id) return;
    isRevealAwaited.value = awaitKeys();
    if (id !== state.activeConversationId) await conversations.selectConversation(id);
    if (!active.activeConversation.value)
      await calls.attempt(async () => {
        state.unlistedConversation = dataOf(await read(() => agent.conversation(id)));
      });
    state.panelView = 'conversation';
    state.revealedRunId = runId;
  }

  return {
    state,
    panelWidth,
    ...active,
    waitingRuns,
    isAtWork,
    draft,
    bootstrap,
    loadRun: runs.loadRun,
    reloadRun: runs.reloadRun,
    togglePanel,
    closePanel,
    isRevealAwaited,
    revealApproval,
    ...providers,
    ...permissions,
    ...resources,
    ...tasks,
    ...conversations,
  };
});
