/*
 * Takes a run up again at the tool call it stopped for. The decision is read from the call's
 * record, not from the checkpoint; the call is carried out or refused, and then the calls behind
 * it get their turn. A returned call means that the run waits again, undefined that the model can
 * be asked next.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentModelToolCall } from '../../../types/agent_message';
import { localAgentContextErrorCode } from '../policy/local_errors';
import type { AgentToolCallRow } from '../records/tool_call_store';
import type { ActiveRun } from './active_run';
import { answerUnbegunCalls, executeBatch } from './calls/carry_out';
import { processToolCalls } from './calls/decide';
import { prepareCall } from './calls/prepare';

/** Does what the person has decided. Gives the next call that waits for a decision, if there is one. */
export async function continueAfterDecision(run: ActiveRun): Promise<AgentModelToolCall | undefined> {
  const { checkpoint } = run;
  const call = checkpoint.pendingToolCall;
  if (!call) throw new Refusal(say('AGENT_ASKED_CALL_LOST'));
  const row = run.dependencies.store.getToolCall(run.id, call.id);
  // Without a decision the checkpoint stays as it is, and the same call is asked about again.
  if (!row || row.approval === 'pending') return call;

  // Removed before anything is carried out, so that no checkpoint saved from here on still asks
  // about this call.
  delete checkpoint.pendingToolCall;
  if (row.approval === 'approved') await executeApproved(run, call, row);
  else {
    run.refuse(call, say('AGENT_DENIED_BY_PERSON'));
    run.transition('observing');
  }

  const remaining = checkpoint.remainingToolCalls ?? [];
  // If A was decided and B and C remain, a question about B ends this launch's work here, before
  // the model is asked.
  delete checkpoint.remainingToolCalls;
  if (remaining.length > 0) {
    run.transition('tool_validating');
    const waiting = await processToolCalls(run, remaining);
    if (waiting) return waiting;
  }
  answerUnbegunCalls(run);
  await run.saveCheckpoint();
  run.transition('model_call');
  return undefined;
}

async function executeApproved(
  run: ActiveRun,
  call: AgentModelToolCall,
  row: AgentToolCallRow,
): Promise<void> {
  // A stop goes first, so that it isn't taken for a failure. Only a file conflict gives undefined;
  // other errors end the run.
  const prepared = await prepareCall(run, call).catch((error) => {
    run.throwIfStopped();
    if (localAgentContextErrorCode(error) !== CHANGED) throw error;
  });
  if (prepared) return executeBatch(run, [{ prepared, row }], false);
  // Somebody has changed the file while the person was asked.
  const result = { ok: false, error: CHANGED };
  // This call never reaches `executeBatch`, so its record is closed here.
  run.dependencies.store.updateToolCall(row.id, { status: 'failed', output: result, error: CHANGED });
  run.refuse(call, CHANGED);
  run.transition('observing');
  run.append('tool_call_completed', { callId: call.id, toolName: call.name, result });
}

const CHANGED = 'LOCAL_AGENT_FILE_CONFLICT';
