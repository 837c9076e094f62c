/** The person's yes or no to a call that waits for it. */

import { say } from '../../../common/say';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import { isPlainRecord } from '../../../rules/records';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { NoUsableModel } from '../loop/model_choice';
import { agentStore } from '../records/agent_store';
import { untilWritable, withAgentTransaction } from '../records/database';
import type { AgentRunRow } from '../records/event_store';
import { AgentRefusal } from '../refusal';
import { launchRun } from './launch';
import { agentRuns } from './runs';
import { assertRunUsable } from './targets';
import { freezeAskedCall } from './waiting_call';

/** Records the decision and has the run go on, or does neither. */
export async function decideCall(
  context: LocalIpcContext,
  runId: unknown,
  callId: unknown,
  approved: unknown,
  options?: unknown,
): Promise<void> {
  if (typeof runId !== 'string' || typeof callId !== 'string' || typeof approved !== 'boolean')
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 审批参数不合法');
  const { scope = 'once', expiresInMinutes } = isPlainRecord(options) ? options : {};
  const decision = { approved, scope: scope as AgentGrantScope, expiresInMinutes: Number(expiresInMinutes) };
  await agentRuns().decideAlone(runId, async () => {
    const waiting = requireWaiting(runId);
    if (approved) assertRunUsable(context, waiting);
    const freeze = () =>
      freezeAskedCall(context, runId, callId, scope).catch((error) => {
        // If the run was stopped meanwhile, that is the reason for whatever is missing.
        requireWaiting(runId);
        throw error;
      });
    const asked = approved ? await freeze() : undefined;
    await untilWritable();
    const decide = () => {
      // The run may have been stopped meanwhile.
      const run = requireWaiting(runId);
      agentStore().decideToolCall(runId, callId, { ...decision, ...asked });
      return { run };
    };
    try {
      launchRun(context, waiting.modelId, decide, true);
    } catch (error) {
      if (approved || !(error instanceof NoUsableModel)) throw error;
      // A no can do without a model. The run ends with it, and can be started once more when there is one.
      withAgentTransaction(() => {
        decide();
        agentRuns().fail(runId, error.message);
      });
    }
  });
}

function requireWaiting(runId: string): AgentRunRow {
  const run = agentStore().requireRun(runId);
  if (run.status !== 'waiting_approval')
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_NOTHING_ASKED'));
  if (agentRuns().isLive(runId)) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_STILL_AT_WORK'));
  return run;
}
