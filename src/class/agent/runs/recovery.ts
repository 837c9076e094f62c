import { isNotNull, notInArray, or } from 'drizzle-orm';
import { Refusal } from '../../../common/errors';
import { lazy } from '../../../common/lazy';
import { say } from '../../../common/say';
import { AgentRun } from '../../../entity/agent_conversation';
import { AGENT_TERMINAL_STATUSES } from '../../../rules/agent_run_states';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { storedLocalExecutions, storedLocalSessionStates } from '../policy/local_sessions';
import { agentStore } from '../records/agent_store';
import { agentDatabase, withAgentTransaction } from '../records/database';
import type { AgentEventStore, AgentRunRow } from '../records/event_store';
import { AgentFileChangeStore } from '../records/file_changes';
import { followLeftCommands } from '../resources/follow_command';
import { isEnded } from './register';
import { agentRuns } from './runs';

type LocalWork = Pick<AgentRunRow, 'localExecutions' | 'localSessionStates'>;

/**
 * Notes which runs an earlier process has left in the middle, and gives their ids. This has to come before
 * runs are listed, started or resumed; all but the first successful call do nothing.
 */
export const recoverRuns = lazy(() => {
  const left = interruptLeftRuns(agentStore(), (runId) => agentRuns().isOurs(runId));
  followLeftCommands(agentStore());
  return left;
});

/** `isOurs` tells which runs this process has in hand. */
export function interruptLeftRuns(store: AgentEventStore, isOurs: (runId: string) => boolean): string[] {
  return possiblyLeft().filter((runId) => {
    if (isOurs(runId)) return false;
    try {
      return withAgentTransaction(() => interruptLeftRun(store, store.requireRun(runId)));
    } catch (error) {
      // A damaged run doesn't keep the others from being recovered.
      if (error instanceof Refusal) throw error;
      console.error('Agent run not recovered', runId, error);
      return false;
    }
  });
}

function interruptLeftRun(store: AgentEventStore, run: AgentRunRow): boolean {
  new AgentFileChangeStore().loseWrites(run.id);
  if (run.localExecutions) closeLocalWork(store, run);
  else if (isWaitingForNobody(store, run)) store.settleLocalToolCalls(run.id);
  else return false;
  if (run.status === 'interrupted') return false;
  // A run that had not begun has nothing to go on with. It can be started once more.
  const end =
    run.status === 'created'
      ? store.finish(run.id, 'failed', say('AGENT_APP_ENDED'))
      : store.interrupt(run.id, say('AGENT_APP_ENDED'));
  return end !== undefined;
}

function possiblyLeft(): string[] {
  const { id, status, localExecutions, localSessionStates } = AgentRun;
  const rows = agentDatabase()
    .select({ id, status, localExecutions, localSessionStates })
    .from(AgentRun)
    .where(or(notInArray(status, [...AGENT_TERMINAL_STATUSES]), isNotNull(localExecutions)))
    .all();
  return rows.filter((run) => !isEnded(run) || hasOpenSession(run)).map((run) => run.id);
}

/** Whether a session of the run may still be open, which a damaged record can't rule out. */
function hasOpenSession({ localExecutions, localSessionStates }: LocalWork): boolean {
  const [sessions, states] = [localExecutions, localSessionStates].map((stored) => parseJson(stored || '[]'));
  if (!Array.isArray(sessions) || !Array.isArray(states)) return true;
  return states.filter((one) => isPlainRecord(one) && one.state === 'closed').length < sessions.length;
}

/**
 * Whether the run waits for a loop that is gone. A question to the person outlives the process, but once it
 * is answered, only a loop could go on.
 */
function isWaitingForNobody(store: AgentEventStore, { id, status }: AgentRunRow): boolean {
  if (status !== 'waiting_approval') return status === 'running' || status === 'created';
  return !store.listApprovals(id).some((approval) => approval.status === 'pending');
}

/**
 * Closes the sessions of a run on this machine, whose processes have ended with the program. If a call was
 * under way, nobody knows how far it had come.
 */
function closeLocalWork(store: AgentEventStore, { id, ...work }: AgentRunRow): void {
  store.settleLocalToolCalls(id, 'cancelled');
  store.invalidateLocalApprovals(id);
  const isUnknown = store.listToolCalls(id).some(({ status }) => status === 'unknown');
  const end = isUnknown
    ? ({ outcome: 'unknown', reasonCode: 'LOCAL_AGENT_RESULT_UNKNOWN' } as const)
    : ({ outcome: 'cancelled', reasonCode: 'LOCAL_AGENT_CALLER_INVALID' } as const);
  const states = storedLocalSessionStates(work);
  for (const { sessionId, target } of storedLocalExecutions(work))
    if (states.find((state) => state.sessionId === sessionId)?.state !== 'closed')
      store.updateLocalSession(id, { schemaVersion: 1, sessionId, target, state: 'closed', ...end });
}
