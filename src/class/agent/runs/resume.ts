import { say } from '../../../common/say';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { agentStore } from '../records/agent_store';
import { AgentRefusal } from '../refusal';
import { launchRun } from './launch';
import { recoverRuns } from './recovery';
import { assertRunUsable } from './targets';

/** Has a run go on that was interrupted when the program ended. */
export function resumeRun(context: LocalIpcContext, runId: string): void {
  recoverRuns();
  const run = agentStore().requireRun(runId);
  // The conversation may have gone on without the run.
  const { lastRunId } = agentStore().requireConversation(run.conversationId);
  if (run.status !== 'interrupted' || lastRunId !== runId)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_NOT_INTERRUPTED'));
  assertRunUsable(context, run);
  launchRun(context, run.modelId, () => ({ run }), true);
}
