/**
 * Carries out calls that were admitted, each at most once, and tells the model and the records what came of
 * them. Calls that a crash has cut off are never carried out again.
 */

import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { isChanging } from '../../../../rules/agent_permissions';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { CommandError } from '../../../server/command';
import { exposedBy } from '../../policy/guard';
import {
  isLocalAgentMutation,
  isLocalResult,
  localAgentModelObservation,
  summarizeLocalAgentResult,
} from '../../policy/local_audit';
import { contextError } from '../../policy/local_errors';
import { safeAgentJson } from '../../policy/redaction';
import { agentResourceRefKey } from '../../policy/resource_refs';
import { numberOfLeft } from '../../records/left_commands';
import { AgentRefusal } from '../../refusal';
import { followLeftCommand } from '../../resources/follow_command';
import { NoRoot } from '../../resources/no_root';
import { readServerFacts, SUDO_REFUSES } from '../../tools/server/server_facts';
import { waitCall } from '../../tools/server/server_tool';
import type { AgentToolContext } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import { BoundedTaskScheduler } from '../task_scheduler';
import { type AdmittedCall, assertSameCall, toolContextOf } from './admitted_call';
import { ENDED, toolResultStatus } from './call_end';
import { CallLifetime } from './call_lifetime';
import { invokeHere } from './carry_out_here';
import { noteCommandEnd } from './command_end';
import type { PreparedCall } from './prepared_call';
import { noteNoRoot } from './root_refused';

interface CallEnd extends AdmittedCall {
  result: AgentToolResult;
  durationMs: number;
}

/**
 * Carries out a batch of calls. Records and answers stand in the order of the calls, whichever ends first.
 */
export async function executeBatch(
  run: ActiveRun,
  batch: readonly AdmittedCall[],
  parallel: boolean,
): Promise<void> {
  await claimBatch(run, batch);
  const calls = batch.map(({ row: { callId, toolName } }) => ({ callId, toolName }));
  run.transition('tool_running', { parallel, calls });
  for (const call of calls) run.append('tool_call_started', { ...call, parallel });

  const scheduler = new BoundedTaskScheduler(parallel ? run.dependencies.limits.maxParallelTools : 1);
  // The scheduler doesn't get the run's signal: even after a stop, each call needs its end in the records.
  const executions = await run.after(scheduler.run(batch, (admitted) => invokeTool(run, admitted)));

  const completed: Record<string, unknown>[] = [];
  for (const execution of executions) completed.push({ ...(await keepResult(run, execution)), parallel });
  delete run.checkpoint.inFlightToolCall;
  delete run.checkpoint.inFlightToolCalls;
  await run.saveCheckpoint();
  run.transition('observing', { parallel, count: batch.length });
  for (const payload of completed) run.append('tool_call_completed', payload);
}

/** Writes the calls down before any of them begins: after a crash nobody could say how far they have come. */
async function claimBatch(run: ActiveRun, batch: readonly AdmittedCall[]): Promise<void> {
  run.throwIfStopped();
  batch.forEach(assertSameCall);
  const calls = batch.map(({ prepared }) => prepared.call);
  if (calls.length === 1) run.checkpoint.inFlightToolCall = calls[0];
  run.checkpoint.inFlightToolCalls = calls;
  for (const { prepared } of batch) noteExposure(run, prepared);
  await run.saveCheckpoint();
  const claims = batch.map((admitted) => {
    assertSameCall(admitted);
    return run.dependencies.store.claimToolCall(admitted.row);
  });
  if ((await Promise.all(claims)).includes(false))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_DONE'));
}

function noteExposure(
  { id, checkpoint, dependencies }: ActiveRun,
  call: PreparedCall,
  answer?: string,
  isRedacted?: boolean,
): void {
  const exposedTo = exposedBy({ ...call, exposedTo: checkpoint.exposedTo }, answer, isRedacted);
  if (!exposedTo || exposedTo.length === checkpoint.exposedTo?.length) return;
  checkpoint.exposedTo = exposedTo;
  dependencies.store.noteExposure(id, exposedTo);
}

/** Stores the result of a call and tells it to the model. Gives what the run's event says of it. */
async function keepResult(run: ActiveRun, end: CallEnd): Promise<Record<string, unknown>> {
  const { prepared, result, durationMs } = end;
  const { id, callId, toolName } = end.row;
  const { artifactWriter, store, limits } = run.dependencies;
  const { maxToolOutputChars } = limits;
  const kept = summarizeLocalAgentResult(result);
  const stored = await artifactWriter.storeToolResult(run.id, callId, kept, maxToolOutputChars);
  const { observation, artifact, isRedacted } = stored;
  const status = toolResultStatus(result);
  store.updateToolCall(id, { status, output: observation, error: result.error, durationMs });
  noteCommandEnd(run, end, result);
  const answer = isLocalResult(result)
    ? localAgentModelObservation(result, maxToolOutputChars)
    : safeAgentJson(observation, maxToolOutputChars);
  run.answer(callId, answer);
  noteExposure(run, prepared, answer, isRedacted);
  return { callId, toolName, result: observation, ...(artifact && { artifact }), durationMs };
}

/**
 * Carries out one call that was claimed. Whatever goes wrong with the tool becomes the result of the call.
 */
async function invokeTool(run: ActiveRun, admitted: AdmittedCall): Promise<CallEnd> {
  const lifetime = new CallLifetime(run.signal, admitted.prepared.tool.timeoutMs);
  const start = performance.now();
  const invoke = admitted.prepared.localCall ? invokeHere : invokeElsewhere;
  try {
    const result = await invoke(run, admitted, lifetime);
    return { ...admitted, result, durationMs: Math.round(performance.now() - start) };
  } finally {
    await run.dependencies.executionRouter.endCall(lifetime);
    lifetime.cancel();
  }
}

async function invokeElsewhere(
  run: ActiveRun,
  { prepared, row }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const { tool, arguments: args, exposedTo } = prepared;
  const isExposed = exposedTo !== undefined;
  const isUnasked = row.approval === 'not_required' && run.permissionMode !== 'full_access';
  // Waiting for a command changes nothing, but the command itself may.
  const isChange = isChanging(tool.risk) || args.waitFor !== undefined;
  try {
    const context = { ...toolContextOf(run, prepared, lifetime), isUnasked, isExposed };
    if (lifetime.end) return endedResult(lifetime.end);
    const result = await withServerFacts(run, context, await tool.execute(context, args));
    // A change may have been made although the call was ended, and only the tool can say so.
    if (!lifetime.end || (isChange && result.ok)) return result;
    return endedResult(lifetime.end, isChange ? result.data : undefined);
  } catch (error) {
    if (error instanceof NoRoot) noteNoRoot(run, prepared);
    const way = followLeft(run.id, error, prepared);
    const data = isChange && mayBeDone(error, lifetime) ? { status: 'unknown', ...way } : undefined;
    if (lifetime.end) return endedResult(lifetime.end, data);
    return { ok: false, error: messageOf(error), ...(data && { data }) };
  }
}

/**
 * Follows a command whose line was cut, even if the run has ended: whoever starts it again would meet the one
 * that still runs. Gives the model the way to wait for its end.
 */
function followLeft(runId: string, error: unknown, { targetRef }: PreparedCall) {
  if (!(error instanceof CommandError) || !error.left || targetRef?.kind !== 'terminal') return undefined;
  const { connectionId } = targetRef;
  followLeftCommand(runId, connectionId, error.left);
  const running = numberOfLeft(connectionId, error.left);
  return { running, next: say('AGENT_LEFT_AT_WORK', { call: waitCall(running) }) };
}

/**
 * Adds the facts about a server to the first result that comes from there. Of calls that run side by side
 * only one does so.
 */
async function withServerFacts(
  run: ActiveRun,
  context: AgentToolContext,
  result: AgentToolResult,
): Promise<AgentToolResult> {
  const { targetRef, signal } = context;
  const { describedServers = [] } = run.checkpoint;
  const key = targetRef && agentResourceRefKey(targetRef);
  const isReached = !signal.aborted && (result.ok || result.data !== undefined);
  if (targetRef?.kind !== 'terminal' || !key || !isReached || describedServers.includes(key)) return result;
  run.checkpoint.describedServers = [...describedServers, key];
  // The model can do without these facts.
  const server = await readServerFacts(context).catch(() => undefined);
  if (server?.sudo === SUDO_REFUSES) noteNoRoot(run, context);
  return { ...result, ...(server && { server }) };
}

/**
 * Whether a failed call may have done its work all the same. Of a command it is known whether it was killed;
 * any other operation may have come to its end.
 */
const mayBeDone = (error: unknown, { end, mayHaveChanged }: CallLifetime): boolean =>
  error instanceof CommandError ? error.code === 'COMMAND_UNKNOWN' : end !== undefined && mayHaveChanged;

function endedResult(end: keyof typeof ENDED, said?: unknown): AgentToolResult {
  const data = said ?? (end === 'cancelled' ? { status: end } : undefined);
  return { ok: false, error: say(ENDED[end]), ...(data !== undefined && { data }) };
}

/**
 * Fails if the run was cut off during a call: nobody can say how that call has ended, so the run ends with
 * it.
 */
export function assertNothingInFlight(run: ActiveRun): void {
  const { inFlightToolCall, inFlightToolCalls, boundTargets } = run.checkpoint;
  const calls = inFlightToolCalls?.length ? inFlightToolCalls : inFlightToolCall ? [inFlightToolCall] : [];
  if (calls.length === 0) return;
  for (const call of calls) if (isLocalAgentMutation(call.name) || run.isLocalCall(call)) loseCall(run, call);
  if (boundTargets.some(({ kind }) => kind === 'local')) throw contextError('LOCAL_AGENT_RESULT_UNKNOWN');
  const names = calls.map(({ name }) => name).join(', ');
  throw new Refusal(say('AGENT_CALL_LOST', { names }));
}

function loseCall(run: ActiveRun, { id }: AgentModelToolCall): void {
  const { store } = run.dependencies;
  const row = store.getToolCall(run.id, id);
  // The record of a call with the status "unknown" may name the way to undo it, so it stays as it is.
  if (row?.status !== 'pending' && row?.status !== 'running') return;
  const code = 'LOCAL_OPERATION_OUTCOME_UNKNOWN';
  const output = { ok: false, data: { status: 'unknown', code }, metadata: { localWorkspace: true } };
  store.updateToolCall(row.id, { status: 'unknown', output, error: code });
}

/** Answers the calls that have not begun: each call needs an answer before the model can be asked again. */
export function answerUnbegunCalls(run: ActiveRun): void {
  const { checkpoint } = run;
  delete checkpoint.pendingToolCall;
  delete checkpoint.remainingToolCalls;
  const reason = say('AGENT_NOT_CARRIED_OUT');
  run.dependencies.store.cancelUnbegunToolCalls(run.id, reason);
  const answered = new Set(checkpoint.messages.map(({ toolCallId }) => toolCallId));
  for (const call of checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls))
    if (!answered.has(call.id)) run.refuse(call, reason);
}
