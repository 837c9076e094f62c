import { say } from '../../../common/say';
import { openThisMachine } from '../machine/this_machine';
import { agentStore } from '../records/agent_store';
import { agentRuns } from './runs';

interface LocalRevocation {
  authorizationEpoch: number;
  /** The runs that had work under way on this machine. */
  affectedRunIds: string[];
}

/**
 * Takes back what the agent may do on this machine. Answers before all that runs had under way there has
 * ended.
 */
export async function revokeLocalExecutions(signal: AbortSignal): Promise<LocalRevocation> {
  const { registry, contexts } = await openThisMachine();
  // From here on nothing more can begin.
  const authorizationEpoch = registry.advanceAuthorizationEpoch(signal);
  const { runIds: affectedRunIds, stopped } = contexts.revokeExecutions();
  stopped.catch((error) => console.error('本机 Agent 撤销后清理未确认完成。', error));
  for (const runId of affectedRunIds) agentRuns().stop(runId, say('AGENT_REVOKED'));
  // This fails on a full disk, when the runs must have been stopped all the same.
  agentStore().revokeGrantsHere();
  return { authorizationEpoch, affectedRunIds };
}
