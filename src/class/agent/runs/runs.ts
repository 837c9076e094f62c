import { lazy } from '../../../common/lazy';
import { isQuitting, onQuit } from '../../../common/quit';
import { say } from '../../../common/say';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { onLocalIpcInvalidated } from '../../page_document/caller';
import { localAgentOwner } from '../machine/sessions/owner';
import { thisMachine } from '../machine/this_machine';
import { LocalAgentContextError } from '../policy/local_errors';
import { agentStore } from '../records/agent_store';
import { logOutRun } from '../resources/run_logins';
import { RunRegister } from './register';

/** The runs that this program has in hand. */
export const agentRuns = lazy(() => {
  const runs = new RunRegister(agentStore(), { sessionSignal, release });
  onLocalIpcInvalidated((document) => releaseDocument(runs, document));
  onQuit('agent runs', () => interruptAll(runs, runs.live, say('AGENT_APP_ENDING')));
  return runs;
});

/**
 * Interrupts the runs of a document that has ended. Work on this machine was allowed to that document alone,
 * while work on servers goes on for the next one. At a quit, a run that waits for the person is left to the
 * next start.
 */
function releaseDocument(runs: RunRegister, document: LocalIpcContext): Promise<void> {
  const ending = runs
    .ownedBy(document)
    .filter((runId) => agentStore().requireRun(runId).localExecutions !== null)
    .filter((runId) => runs.isLive(runId) || !isQuitting());
  return interruptAll(runs, ending, say('AGENT_PAGE_CLOSED'));
}

async function interruptAll(runs: RunRegister, runIds: string[], reason: string): Promise<void> {
  for (const runId of runIds) runs.interrupt(runId, reason);
  await runs.settled(runIds);
}

function sessionSignal(document: LocalIpcContext, runId: string, target: AgentLocalResourceRef): AbortSignal {
  const contexts = thisMachine()?.contexts;
  if (!contexts) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
  return contexts.assertSession(localAgentOwner(document), runId, target).signal;
}

const REASONS = {
  cancelled: 'LOCAL_AGENT_CANCELLED',
  interrupted: 'LOCAL_AGENT_CALLER_INVALID',
} as const;

function release(runId: string): void {
  const { status } = agentStore().requireRun(runId);
  const isCut = status === 'cancelled' || status === 'interrupted';
  void logOutRun(runId, isCut);
  const contexts = thisMachine()?.contexts;
  if (!contexts?.isAtWork(runId)) return;
  const outcome = isCut ? 'cancelled' : status === 'completed' ? status : 'failed';
  const reason = isCut ? REASONS[status] : null;
  contexts.stopRun(runId, outcome, reason).catch((error) => {
    // The session says so in the run's record, and closes once nothing of it is left.
    console.error('Agent 资源清理未确认完成。', error);
  });
}
