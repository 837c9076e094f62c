import { inArray, isNotNull, or } from 'drizzle-orm';
import { Refusal } from '../../../common/errors';
import { lazy } from '../../../common/lazy';
import { AgentRun } from '../../../entity/agent_conversation';
import { parseLocalExecutionSnapshots, parseLocalSessionStates } from '../policy/local_sessions';
import { agentDatabase, withAgentTransaction } from '../records/database';
import type { AgentEventStore, AgentRunRow } from '../records/event_store';
import { AgentFileChangeStore } from '../records/file_changes';
import { agentStore } from './agent_store';
import { agentRuns } from './runs';

const REASON = '应用退出时运行尚未完成';

/**
 * Notes which runs an earlier process has left in the middle, and gives their ids. Whoever lists, starts or resumes
 * runs calls it first; all but the first successful call do nothing.
 */
export const recoverRuns = lazy(() => interruptLeftRuns(agentStore(), (runId) => agentRuns().isOurs(runId)));

/** `isOurs` tells which of them this process has in hand. */
export function interruptLeftRuns(store: AgentEventStore, isOurs: (runId: string) => boolean): string[] {
  return possiblyLeft().filter((runId) => {
    if (isOurs(runId)) return false;
    try {
      return withAgentTransaction(() => interruptLeftRun(store, store.requireRun(runId)));
    } catch (error) {
      // One damaged run keeps nobody from the others.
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
  // One that had not begun has nothing to go on with. It can be started once more.
  const end =
    run.status === 'created' ? store.finish(run.id, 'failed', REASON) : store.interrupt(run.id, REASON);
  return end !== undefined;
}

function possiblyLeft(): string[] {
  const isOpen = inArray(AgentRun.status, ['running', 'waiting_approval', 'created', 'interrupted']);
  const rows = agentDatabase()
    .select({ id: AgentRun.id })
    .from(AgentRun)
    .where(or(isOpen, isNotNull(AgentRun.localExecutions)))
    .all();
  return rows.map(({ id }) => id);
}

/** A question to the person outlives the process. Once it is answered, only a loop could go on. */
function isWaitingForNobody(store: AgentEventStore, { id, status }: AgentRunRow): boolean {
  if (status !== 'waiting_approval') return status === 'running' || status === 'created';
  return !store.listApprovals(id).some((approval) => approval.status === 'pending');
}

/** Nobody knows what became of the work on this machine, whatever end the run has. */
function closeLocalWork(
  store: AgentEventStore,
  { id, localExecutions, localSessionStates }: AgentRunRow,
): void {
  store.settleLocalToolCalls(id, 'cancelled');
  store.invalidateLocalApprovals(id);
  const states = parseLocalSessionStates(JSON.parse(localSessionStates || '[]'));
  for (const { sessionId, target } of parseLocalExecutionSnapshots(JSON.parse(localExecutions ?? '[]'))) {
    if (states.find((state) => state.sessionId === sessionId)?.state === 'closed') continue;
    store.updateLocalSession(id, {
      schemaVersion: 1,
      sessionId,
      target,
      state: 'stopping',
      outcome: null,
      reasonCode: 'LOCAL_AGENT_RESULT_UNKNOWN',
    });
  }
}
