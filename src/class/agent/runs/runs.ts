import { sendToPage } from '../../../common/common';
import { lazy } from '../../../common/lazy';
import { isQuitting, onQuit } from '../../../common/quit';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { onLocalIpcInvalidated } from '../../local/caller';
import { toAgentEventDTO } from '../contract/records';
import { AgentEventStore } from '../records/event_store';
import { RunRegister } from './register';

/** All that the agent has done. The page hears of each event. */
export const agentStore = lazy(
  () => new AgentEventStore((event) => sendToPage('agent', toAgentEventDTO(event))),
);

/** The runs that this program has in hand. */
export const agentRuns = lazy(() => {
  const runs = new RunRegister(agentStore());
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
