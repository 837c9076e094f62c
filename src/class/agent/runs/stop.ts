import { say } from '../../../common/say';
import { agentStore } from '../records/agent_store';
import { AgentRefusal } from '../refusal';
import { isEnded } from './register';
import { agentRuns } from './runs';

/**
 * Stops a run, and fails if it can't be stopped. A run that is being carried out ends a little later, and
 * tells of it.
 */
export function stopRun(runId: string): void {
  const run = agentStore().requireRun(runId);
  if (isEnded(run)) return;
  const runs = agentRuns();
  // An earlier process has left this run, and nobody has looked at it yet.
  if (run.status === 'running' && !runs.isOurs(runId))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CANNOT_STOP'));
  runs.stop(runId, say('AGENT_STOPPED'));
}
