import { shallowReactive } from 'vue';
import { AGENT_STATUS_OF_STATE } from '../../../rules/agent_run_states';
import { isPlainRecord } from '../../../rules/records';
import type { AgentEventDTO, AgentEventPage, AgentRunDTO } from '../../../types/agent_contract';
import { readAgain } from '../../read_again';
import { type AgentCalls, dataOf, read } from './calls';
import { isBlocking } from './run_phase';
import type { AgentState } from './state';

const EVENTS_AT_ONCE = 500;

/** Calls of these tools change what is kept of files and commands on this machine. */
const CHANGING_LOCAL_TOOLS = [
  'local_file_write_atomic',
  'local_file_rollback',
  'local_file_delete',
  'local_command_exec',
];

/** The runs that the page knows. Events keep them up to date. */
export function useAgentRuns(state: AgentState, { attempt }: AgentCalls) {
  const { agent } = window;
  /** The function that reads each run again, for runs whose steps are loaded or being loaded. */
  const reloads = new Map<string, () => Promise<true | undefined>>();

  function upsertRun(run: AgentRunDTO): void {
    state.runsById.set(run.id, run);
    const ids = state.runsByConversation.get(run.conversationId);
    if (ids && !ids.includes(run.id)) state.runsByConversation.set(run.conversationId, [...ids, run.id]);
  }

  const lastSequence = (runId: string) => state.eventsByRun.get(runId)?.at(-1)?.sequence ?? 0;

  function addEvents(runId: string, events: readonly AgentEventDTO[]): void {
    const last = lastSequence(runId);
    const added = events.filter(({ sequence }) => sequence > last);
    const known = state.eventsByRun.get(runId);
    if (known) known.push(...added);
    else state.eventsByRun.set(runId, shallowReactive(added));
  }

  /** Takes over an event. Events can come twice, and a run's first event can come after later ones. */
  function acceptEvent(event: AgentEventDTO): void {
    const { runId, sequence } = event;
    const last = lastSequence(runId);
    if (sequence <= last) return;
    if (sequence > last + 1) {
      void reloadRun(runId);
      return;
    }
    addEvents(runId, [event]);
    const isEnd = isOfEndedRun(event);
    if (!isEnd) follow(event);
    // A run's end is shown together with its results, so the run is read first.
    if (isEnd || isToldAnew(event)) void reloadRun(runId).then((isRead) => isRead || follow(event));
  }

  function follow({ runId, type, state: step, createdAt }: AgentEventDTO): void {
    const run = state.runsById.get(runId);
    if (!run || type.startsWith('local_')) return;
    upsertRun({ ...run, state: step, status: AGENT_STATUS_OF_STATE[step], updatedAt: createdAt });
  }

  /** Reads a run with all that has happened in it since. False after a failure, which is shown. */
  async function reloadRun(runId: string): Promise<boolean> {
    const reload = reloads.get(runId) ?? readAgain(() => attempt(() => readRun(runId)));
    reloads.set(runId, reload);
    state.unreadRuns.delete(runId);
    const isRead = (await reload()) === true;
    if (!isRead) state.unreadRuns.add(runId);
    return isRead;
  }

  async function readRun(runId: string): Promise<true> {
    const reload = reloads.get(runId);
    const isForgotten = () => reloads.get(runId) !== reload;
    const options = { afterSequence: lastSequence(runId), eventLimit: EVENTS_AT_ONCE };
    const snapshot = dataOf(await read(() => agent.snapshot(runId, options)));
    if (isForgotten()) return true;
    state.snapshotsByRun.set(runId, snapshot);
    upsertRun(snapshot.run);
    let page: AgentEventPage = snapshot.events;
    addEvents(runId, page.items);
    while (page.hasMore && page.items.length > 0) {
      const { nextSequence } = page;
      page = dataOf(await read(() => agent.events(runId, nextSequence, EVENTS_AT_ONCE)));
      if (isForgotten()) return true;
      addEvents(runId, page.items);
    }
    const newest = state.eventsByRun.get(runId)?.at(-1);
    // The newest event came while the answer was on its way, so the answer doesn't include it.
    if (newest && newest.sequence > page.nextSequence && !isOfEndedRun(newest)) follow(newest);
    return true;
  }

  /** Loads the steps of a run that comes into sight, unless they are loaded. */
  async function loadRun(runId: string): Promise<void> {
    const isThere = reloads.has(runId) && !state.unreadRuns.has(runId);
    if (!isThere && !(await reloadRun(runId))) reloads.delete(runId);
  }

  /** Drops a run's steps. `loadRun` brings them back. */
  function forgetSteps(runId: string): void {
    reloads.delete(runId);
    state.unreadRuns.delete(runId);
    state.snapshotsByRun.delete(runId);
    state.eventsByRun.delete(runId);
  }

  function forgetRuns(conversationId: string): void {
    for (const run of [...state.runsById.values()].filter((one) => one.conversationId === conversationId)) {
      forgetSteps(run.id);
      state.runsById.delete(run.id);
    }
    state.runsByConversation.delete(conversationId);
  }

  /** Reads the unfinished runs of all conversations again. */
  async function reloadUnfinished(): Promise<void> {
    await Promise.all([...state.runsById.values()].filter(isBlocking).map(({ id }) => reloadRun(id)));
  }

  return { upsertRun, acceptEvent, reloadRun, loadRun, forgetSteps, forgetRuns, reloadUnfinished };
}
export type AgentRuns = ReturnType<typeof useAgentRuns>;

/** Whether the event's run has ended. Some events still come after that. */
const isOfEndedRun = ({ state }: AgentEventDTO) => !isBlocking({ status: AGENT_STATUS_OF_STATE[state] });

/** Whether the event means that the run's approvals, tool calls or file changes are different now. */
function isToldAnew({ type, state, payload }: AgentEventDTO): boolean {
  if (type.startsWith('local_') || state === 'waiting_approval') return true;
  const { toolName } = isPlainRecord(payload) ? payload : {};
  const isToolCall = type === 'tool_call_started' || type === 'tool_call_completed';
  return isToolCall && CHANGING_LOCAL_TOOLS.some((tool) => tool === toolName);
}
