import { Refusal } from '../../../common/errors';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { agentStore } from '../records/agent_store';
import { launchRun } from './launch';
import { recoverRuns } from './recovery';
import { assertRunUsable } from './targets';

/** Has a run go on that the end of the program has interrupted. */
export function resumeRun(context: LocalIpcContext, runId: string): void {
  recoverRuns();
  const run = agentStore().requireRun(runId);
  if (run.status !== 'interrupted') throw new Refusal('只有被中断的 Agent 运行可以恢复');
  assertRunUsable(context, run);
  launchRun(context, run.modelId, () => ({ run }));
}
