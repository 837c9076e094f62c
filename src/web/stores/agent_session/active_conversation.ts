import { computed } from 'vue';
import type { AgentRunDTO } from '../../../types/agent_contract';
import { isBlocking, runPhase } from './run_phase';
import type { AgentState } from './state';

/** The conversation on screen, and the state of its runs. */
export function useActiveConversation(state: AgentState) {
  const activeConversation = computed(() =>
    [...state.conversations, ...state.archivedConversations, state.unlistedConversation].find(
      (conversation) => conversation?.id === state.activeConversationId,
    ),
  );
  /** Archived conversations can only be read. */
  const viewingArchived = computed(() => activeConversation.value?.archived === 1);

  /** The conversation's runs that are loaded, oldest first. */
  const conversationRuns = computed(() =>
    (state.runsByConversation.get(state.activeConversationId) ?? [])
      .map((id) => state.runsById.get(id))
      .filter((run): run is AgentRunDTO => run !== undefined),
  );
  const activeRun = computed(() => conversationRuns.value.at(-1));
  const activePhase = computed(() => runPhase(activeRun.value));
  /** The approval that the latest run waits for. */
  const activeApproval = computed(() =>
    state.snapshotsByRun.get(activeRun.value?.id ?? '')?.approvals.find(({ status }) => status === 'pending'),
  );

  /** The run that is still to go on by itself. */
  const activeBlockingRun = computed(() => conversationRuns.value.findLast(isBlocking));
  /** While a run is unfinished, the conversation takes no new task. */
  const isActive = computed(() => activeBlockingRun.value !== undefined);
  return {
    activeConversation,
    viewingArchived,
    conversationRuns,
    activeRun,
    activePhase,
    activeApproval,
    activeBlockingRun,
    isActive,
  };
}
export type ActiveConversation = ReturnType<typeof useActiveConversation>;
