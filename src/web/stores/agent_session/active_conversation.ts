import { computed } from 'vue';
import type { AgentRunDTO } from '../../../types/agent_contract';
import { isBlocking, runPhase } from './run_phase';
import type { AgentState } from './state';

/** The conversation on screen, and how its runs stand. */
export function useActiveConversation(state: AgentState) {
  const activeConversation = computed(() =>
    [...state.conversations, ...state.archivedConversations, state.unlistedConversation].find(
      (conversation) => conversation?.id === state.activeConversationId,
    ),
  );
  /** It is only read. */
  const viewingArchived = computed(() => activeConversation.value?.archived === 1);

  /** As far as they are read, oldest first. */
  const conversationRuns = computed(() =>
    (state.runsByConversation.get(state.activeConversationId) ?? [])
      .map((id) => state.runsById.get(id))
      .filter((run): run is AgentRunDTO => run !== undefined),
  );
  const activeRun = computed(() => conversationRuns.value.at(-1));
  const activePhase = computed(() => runPhase(activeRun.value));
  /** What it waits for. */
  const activeApproval = computed(() =>
    state.snapshotsByRun.get(activeRun.value?.id ?? '')?.approvals.find(({ status }) => status === 'pending'),
  );

  /** One that is still to go on by itself. */
  const activeBlockingRun = computed(() => conversationRuns.value.findLast(isBlocking));
  /** It takes no new task. */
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
