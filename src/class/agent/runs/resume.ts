import { Refusal } from '../../../common/errors';
import type { AgentStartResult } from '../../../types/agent_contract';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { parseStoredAgentPlatformCapabilities } from '../policy/platform_capabilities';
import { parseStoredAgentResourceRefs } from '../policy/resource_refs';
import { agentStore } from './agent_store';
import { launchRun } from './launch';
import { assertRepeatable } from './new_run';
import { recoverRuns } from './recovery';
import { startTask } from './start';
import { assertRunUsable } from './targets';

/** Has a run go on that the end of the program has interrupted. */
export function resumeRun(context: LocalIpcContext, runId: string): void {
  recoverRuns();
  const run = agentStore().requireRun(runId);
  if (run.status !== 'interrupted') throw new Refusal('只有被中断的 Agent 运行可以恢复');
  assertRunUsable(run);
  launchRun(context, run.modelId, () => ({ run }));
}

/** The same task once more, in a run of its own. */
export function retryRun(context: LocalIpcContext, runId: string): Promise<AgentStartResult> {
  const run = agentStore().requireRun(runId);
  assertRepeatable(run);
  const { task, conversationId, profileId, modelId } = run;
  return startTask(context, {
    message: task,
    conversationId,
    retryOfRunId: run.id,
    requestedRefs: parseStoredAgentResourceRefs(run.requestedRefs, run.terminalId),
    platformCapabilities: parseStoredAgentPlatformCapabilities(run.platformCapabilities),
    profileId,
    modelId,
  });
}
