import { say } from '../../../common/say';
import { agentStore } from '../records/agent_store';
import { AgentRefusal } from '../refusal';
import { isEnded } from './register';
import { agentRuns } from './runs';

/** Fails when the run can't be stopped. One that is carried out ends a little later, and tells of it. */
export function stopRun(runId: string): void {
  const run = agentStore().requireRun(runId);
  if (isEnded(run)) return;
  const runs = agentRuns();
  // Nobody has looked yet at what an earlier process has left.
  if (run.status === 'running' && !runs.isOurs(runId))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CANNOT_STOP'));
  runs.stop(runId, say('AGENT_STOPPED'));
}
