import type { AgentConversationDTO, AgentRunDTO } from '../../../types/agent_contract';
import { useNewestAnswer } from '../../use_newest_answer';
import type { ActiveConversation } from './active_conversation';
import { type AgentCalls, dataOf, read } from './calls';
import { useConversationLists } from './conversation_lists';
import type { AgentResources } from './resources';
import { isBlocking, isLocalTarget } from './run_phase';
import type { AgentRuns } from './runs';
import type { AgentState } from './state';

/** How many runs a conversation opens with, and how many more come when it is scrolled to its beginning. */
const RUNS_AT_ONCE = 30;

export interface BulkCounts {
  done: number;
  failed: number;
  skipped: number;
}

interface ConversationChanges {
  title?: string;
  pinned?: 0 | 1;
  archived?: 0 | 1;
}

interface Parts {
  calls: AgentCalls;
  runs: AgentRuns;
  active: ActiveConversation;
  resources: AgentResources;
  /** Keeps a task that is being started from changing what is on screen. */
  detachStart: () => void;
}

/** Opens, renames, archives and deletes conversations. */
export function useAgentConversations(
  state: AgentState,
  { calls, runs, active, resources, detachStart }: Parts,
) {
  const { agent } = window;
  const { removeFromLists, ...lists } = useConversationLists(state, calls);
  const { upsertConversation } = lists;
  const newestRuns = useNewestAnswer();
  let isReadingOn = false;

  async function selectConversation(id: string): Promise<void> {
    if (!id) return;
    showConversation(id);
    state.loadingConversationId = id;
    const answer = await newestRuns.ask(read(() => agent.conversationRuns(id, RUNS_AT_ONCE)));
    if (!answer) return;
    state.loadingConversationId = '';
    await calls.attempt(async () => {
      const { items } = dataOf(answer);
      state.runsByConversation.delete(id);
      keepRuns(id, items);
      const latest = items.at(-1);
      if (latest && state.resourceSelectionSource === 'auto') resources.stayWith(latest);
      const isDone = latest && !isBlocking(latest) && latest.status !== 'interrupted';
      if (latest && (!isDone || latest.boundTargets.some(isLocalTarget))) await runs.reloadRun(latest.id);
    });
  }

  /** Shows a conversation. The empty id stands for the one that the next task begins. */
  function showConversation(id: string): void {
    detachStart();
    newestRuns.forget();
    state.loadingConversationId = '';
    // The machines that were chosen for the last conversation don't hold here, even if this one's runs can't
    // be read.
    if (id && id !== state.activeConversationId) {
      state.requestedRefs = [];
      state.resourceSelectionSource = 'auto';
    }
    state.activeConversationId = id;
    state.panelView = 'conversation';
    state.error = undefined;
    // The steps of other conversations' runs are read again when they come back into sight.
    for (const run of state.runsById.values())
      if (run.conversationId !== id && !isBlocking(run)) runs.forgetSteps(run.id);
  }

  function keepRuns(conversationId: string, items: readonly AgentRunDTO[]): void {
    for (const run of items) state.runsById.set(run.id, run);
    const known = state.runsByConversation.get(conversationId) ?? [];
    const older = items.map(({ id }) => id).filter((id) => !known.includes(id));
    state.runsByConversation.set(conversationId, [...older, ...known]);
    if (items.length === RUNS_AT_ONCE) state.conversationsWithOlderRuns.add(conversationId);
    else state.conversationsWithOlderRuns.delete(conversationId);
  }

  /** Reads the next older runs of the active conversation. This may be called on every step of scrolling. */
  async function readOlderRuns(): Promise<void> {
    const id = state.activeConversationId;
    if (!state.conversationsWithOlderRuns.has(id) || isReadingOn) return;
    isReadingOn = true;
    const known = state.runsByConversation.get(id)?.length ?? 0;
    await calls.attempt(async () => {
      const { items } = dataOf(await read(() => agent.conversationRuns(id, RUNS_AT_ONCE, known)));
      if (state.runsByConversation.has(id)) keepRuns(id, items);
    });
    isReadingOn = false;
  }

  /**
   * Has the next task begin a new conversation. Does nothing while a task of the active one is unfinished.
   */
  function newConversation(): void {
    if (active.isActive.value) return;
    state.localDirectories.clear();
    showConversation('');
  }

  /** True on success; otherwise `state.error` says why. */
  async function updateConversation(id: string, changes: ConversationChanges): Promise<boolean> {
    const { archived } = changes;
    const work = async () => {
      upsertConversation(dataOf(await agent.updateConversation(id, changes)));
      if (archived === 1) leave(id);
      return true;
    };
    state.error = undefined;
    if (archived === undefined) return (await calls.attempt(work)) === true;
    const mark = archived === 1 ? 'archivingConversationId' : 'restoringConversationId';
    return (await calls.attemptOnce(mark, id, work)) === true;
  }

  const restoreConversation = (id: string) => updateConversation(id, { archived: 0 });

  /** Drops a conversation's runs, and takes it off the screen. */
  function leave(id: string): void {
    runs.forgetRuns(id);
    if (state.activeConversationId === id) showConversation('');
  }

  /** Deletes a conversation with all its runs. Gives what was deleted with it, or undefined on failure. */
  function deleteConversation(id: string) {
    return calls.attemptOnce('deletingConversationId', id, async () => {
      const deleted = dataOf(await agent.deleteConversation(id));
      removeFromLists(id);
      state.drafts.delete(id);
      leave(id);
      return deleted;
    });
  }

  /** The only run of a conversation that can be unfinished. */
  const latestRun = ({ lastRunId }: AgentConversationDTO) => state.runsById.get(lastRunId);

  function canDelete(conversation: AgentConversationDTO): boolean {
    const latest = latestRun(conversation);
    return !latest || !isBlocking(latest);
  }

  /**
   * Changes conversations one after the other. Undefined if there are none, or another such change is
   * running.
   */
  async function runBulk(
    ids: readonly string[],
    mayChange: (conversation: AgentConversationDTO) => boolean,
    change: (id: string) => Promise<unknown>,
  ): Promise<BulkCounts | undefined> {
    if (state.bulkPending || ids.length === 0) return undefined;
    state.bulkPending = true;
    const counts: BulkCounts = { done: 0, failed: 0, skipped: 0 };
    for (const id of ids) {
      const listed = [...state.conversations, ...state.archivedConversations].find((one) => one.id === id);
      if (!listed || !mayChange(listed)) counts.skipped += 1;
      else if (await change(id)) counts.done += 1;
      else counts.failed += 1;
    }
    state.bulkPending = false;
    return counts;
  }

  const bulkArchive = (ids: readonly string[]) =>
    runBulk(ids, canDelete, (id) => updateConversation(id, { archived: 1 }));
  const bulkRestore = (ids: readonly string[]) => runBulk(ids, () => true, restoreConversation);
  const bulkDelete = (ids: readonly string[]) => runBulk(ids, canDelete, deleteConversation);

  return {
    ...lists,
    selectConversation,
    readOlderRuns,
    newConversation,
    updateConversation,
    restoreConversation,
    deleteConversation,
    canDelete,
    bulkArchive,
    bulkRestore,
    bulkDelete,
  };
}
