import { shallowReactive } from 'vue';
import { AGENT_STATUS_OF_STATE } from '../../../rules/agent_run_states';
import { isPlainRecord } from '../../../rules/records';
import type { AgentEventDTO, AgentEventPage, AgentRunDTO } from '../../../types/agent_contract';
import { readAgain } from '../../read_again';
import { type AgentCalls, dataOf, read } from './calls';
import { isBlocking } from './run_phase';
import type { AgentState } from './state';

const EVENTS_AT_ONCE = 500;

/** Their calls change what is kept of files and commands of this machine. */
const CHANGING_LOCAL_TOOLS = [
  'local_file_write_atomic',
  'local_file_rollback',
  'local_file_delete',
  'local_command_exec',
];

/** The runs that the page knows, which their events keep up to date. */
export function useAgentRuns(state: AgentState, { attempt }: AgentCalls) {
  const { agent } = window;
  /** One for each run whose steps are here, or on their way. */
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

  /** Events can come twice, and the first one of a run after later ones. */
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
    // What came of the run is shown together with its end.
    if (isEnd || isToldAnew(event)) void reloadRun(runId).then((isRead) => isRead || follow(event));
  }

  function follow({ runId, type, state: step, createdAt }: AgentEventDTO): void {
    const run = state.runsById.get(runId);
    if (!run || type.startsWith('local_')) return;
    upsertRun({ ...run, state: step, status: AGENT_STATUS_OF_STATE[step], updatedAt: createdAt });
  }

  /** Reads a run with all that has happened in it since; false once a failure is shown. */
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
    // It came while the answer was on its way, which knows nothing of it.
    if (newest && newest.sequence > page.nextSequence && !isOfEndedRun(newest)) follow(newest);
    return true;
  }

  /** Brings the steps of a run that comes into sight, unless they are there. */
  async function loadRun(runId: string): Promise<void> {
    const isThere = reloads.has(runId) && !state.unreadRuns.has(runId);
    if (!isThere && !(await reloadRun(runId))) reloads.delete(runId);
  }

  /** They come back with `loadRun`. */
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

  /** Of all conversations. */
  async function reloadUnfinished(): Promise<void> {
    await Promise.all([...state.runsById.values()].filter(isBlocking).map(({ id }) => reloadRun(id)));
  }

  return { upsertRun, acceptEvent, reloadRun, loadRun, forgetSteps, forgetRuns, reloadUnfinished };
}
export type AgentRuns = ReturnType<typeof useAgentRuns>;

/** Some things are still written down after a run's end. */
const isOfEndedRun = ({ state }: AgentEventDTO) => !isBlocking({ status: AGENT_STATUS_OF_STATE[state] });

/** Whether the run's approvals, tool calls or file changes are others now. */
function isToldAnew({ type, state, payload }: AgentEventDTO): boolean {
  if (type.startsWith('local_') || state === 'waiting_approval') return true;
  const { toolName } = isPlainRecord(payload) ? payload : {};
  const isToolCall = type === 'tool_call_started' || type === 'tool_call_completed';
  return isToolCall && CHANGING_LOCAL_TOOLS.some((tool) => tool === toolName);
}
