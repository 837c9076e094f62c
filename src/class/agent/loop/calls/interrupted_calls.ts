/** What a crash has left of the calls that a model had asked for. None of them is carried out any more. */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { isLocalAgentMutation } from '../../policy/local_audit';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { ActiveRun } from '../active_run';

/** Nobody can say how a call ended that had begun, so the run ends with it. */
export function assertNothingInFlight(run: ActiveRun): void {
  const { inFlightToolCall, inFlightToolCalls, boundTargets } = run.checkpoint;
  const calls = inFlightToolCalls?.length ? inFlightToolCalls : inFlightToolCall ? [inFlightToolCall] : [];
  if (calls.length === 0) return;
  for (const call of calls) if (isLocalAgentMutation(call.name) || run.isLocalCall(call)) loseCall(run, call);
  if (boundTargets.some(({ kind }) => kind === 'local'))
    throw new LocalAgentContextError('LOCAL_AGENT_RESULT_UNKNOWN');
  const names = calls.map(({ name }) => name).join(', ');
  throw new Refusal(say('AGENT_CALL_LOST', { names }));
}

function loseCall(run: ActiveRun, { id }: AgentModelToolCall): void {
  const { store } = run.dependencies;
  const row = store.getToolCall(run.id, id);
  // One that is unknown already may name the way to undo it.
  if (row?.status !== 'pending' && row?.status !== 'running') return;
  const code = 'LOCAL_OPERATION_OUTCOME_UNKNOWN';
  const output = { ok: false, data: { status: 'unknown', code }, metadata: { localWorkspace: true } };
  store.updateToolCall(row.id, { status: 'unknown', output, error: code });
}

/** Each call needs its answer before the model can be asked again, also those that had not begun. */
export function answerUnbegunCalls(run: ActiveRun): void {
  const { checkpoint } = run;
  delete checkpoint.pendingToolCall;
  delete checkpoint.remainingToolCalls;
  run.dependencies.store.cancelUnbegunToolCalls(run.id, NOT_CARRIED_OUT);
  const answered = new Set(checkpoint.messages.map(({ toolCallId }) => toolCallId));
  for (const call of checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls))
    if (!answered.has(call.id)) run.refuse(call, NOT_CARRIED_OUT);
}

const NOT_CARRIED_OUT = '未执行：程序在此工具调用开始前中断';
