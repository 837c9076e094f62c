import { lazy } from '../../../common/lazy';
import { isQuitting, onQuit } from '../../../common/quit';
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
  onQuit('agent runs', () => stopAll(runs, runs.live));
  return runs;
});

/** What a document has launched ends with it. Only a quit leaves those that wait for the person to the next start. */
function releaseDocument(runs: RunRegister, document: LocalIpcContext): Promise<void> {
  const owned = runs.ownedBy(document);
  return stopAll(
    runs,
    owned.filter((runId) => runs.isLive(runId) || !isQuitting()),
  );
}

async function stopAll(runs: RunRegister, runIds: string[]): Promise<void> {
  for (const runId of runIds) runs.stop(runId, 'Agent 调用文档已失效');
  await runs.settled(runIds);
}

function sessionSignal(document: LocalIpcContext, runId: string, target: AgentLocalResourceRef): AbortSignal {
  const contexts = thisMachine()?.contexts;
  if (!contexts) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
  return contexts.assertSession(localAgentOwner(document), runId, target).signal;
}

function release(runId: string): void {
  const { status } = agentStore().requireRun(runId);
  void logOutRun(runId, status === 'cancelled');
  const contexts = thisMachine()?.contexts;
  if (!contexts?.isAtWork(runId)) return;
  const outcome = status === 'completed' || status === 'cancelled' ? status : 'failed';
  const reason = status === 'cancelled' ? 'LOCAL_AGENT_CANCELLED' : null;
  contexts.stopRun(runId, outcome, reason).catch((error) => {
    // The session says so in the run's record, and closes once nothing of it is left.
    console.error('Agent 资源清理未确认完成。', error);
  });
}
