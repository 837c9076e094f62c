/**
 * Carries out calls that were admitted, each at most once, and tells the model and the records what came of them. What a
 * crash has left of them is never carried out any more.
 */

import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import type { AgentToolCallStatus } from '../../../../types/agent_tool_call';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { CommandError } from '../../../server/command';
import { AgentCancelled } from '../../cancellation';
import { exposedBy } from '../../policy/guard';
import {
  isLocalAgentMutation,
  isLocalResult,
  localAgentModelObservation,
  summarizeLocalAgentResult,
} from '../../policy/local_audit';
import { contextError, LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { safeAgentJson } from '../../policy/redaction';
import { agentResourceRefKey } from '../../policy/resource_refs';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import { AgentRefusal } from '../../refusal';
import { followLeftCommand } from '../../resources/follow_command';
import type { LeftOperation, LocalAgentOutcome } from '../../tools/local_execution';
import { readServerFacts } from '../../tools/server/server_facts';
import type { AgentToolContext } from '../../tools/tool';
import { assertAsShown, onThisMachine } from '../../tools/unasked_changes';
import type { ActiveRun } from '../active_run';
import { BoundedTaskScheduler } from '../task_scheduler';
import { CallLifetime } from './call_lifetime';
import { type PreparedCall, prepareCall } from './prepare';

/** A call that may be carried out, with its record. */
export interface AdmittedCall {
  prepared: PreparedCall;
  row: AgentToolCallRow;
}

interface CallEnd extends AdmittedCall {
  result: AgentToolResult;
  durationMs: number;
}

/** Throws unless it is exactly the call that was written down, and so the one that the person has approved. */
export function assertSameCall({ prepared, row }: AdmittedCall): void {
  const { call, tool, targetRef, localCall } = prepared;
  const isSameTool =
    row.callId === call.id &&
    row.toolName === call.name &&
    row.toolVersion === tool.version &&
    row.risk === tool.risk;
  const isSame =
    isSameTool &&
    row.targetRef === (targetRef ? JSON.stringify(targetRef) : '') &&
    row.argumentHash === prepared.digest();
  if (isSame) return;
  if (localCall) throw contextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  throw new AgentRefusal(
    'AGENT_INVALID_STATE',
    say(isSameTool ? 'AGENT_CALL_CHANGED' : 'AGENT_TOOL_CHANGED'),
  );
}

/** Everything that is written down stands in the order of the calls, whichever ended first. */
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
  // Without the run's signal: after a stop each of them still gets its end.
  const executions = await run.after(scheduler.run(batch, (admitted) => invokeTool(run, admitted)));

  const completed: Record<string, unknown>[] = [];
  for (const execution of executions) completed.push({ ...(await keepResult(run, execution)), parallel });
  delete run.checkpoint.inFlightToolCall;
  delete run.checkpoint.inFlightToolCalls;
  await run.saveCheckpoint();
  run.transition('observing', { parallel, count: batch.length });
  for (const payload of completed) run.append('tool_call_completed', payload);
}

/** Written down before anything begins: after a crash nobody could say how far these calls have come. */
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
): void {
  const exposedTo = exposedBy({ ...call, exposedTo: checkpoint.exposedTo }, answer);
  if (!exposedTo || exposedTo.length === checkpoint.exposedTo?.length) return;
  checkpoint.exposedTo = exposedTo;
  dependencies.store.noteExposure(id, exposedTo);
}

/** Gives what is told of it. */
async function keepResult(
  run: ActiveRun,
  { prepared, row: { id, callId, toolName }, result, durationMs }: CallEnd,
): Promise<Record<string, unknown>> {
  const { artifactWriter, store, limits } = run.dependencies;
  const { maxToolOutputChars } = limits;
  const kept = summarizeLocalAgentResult(result);
  const stored = await artifactWriter.storeToolResult(run.id, callId, kept, maxToolOutputChars);
  const { observation, artifact } = stored;
  const status = toolResultStatus(result);
  store.updateToolCall(id, { status, output: observation, error: result.error, durationMs });
  const answer = isLocalResult(result)
    ? localAgentModelObservation(result, maxToolOutputChars)
    : safeAgentJson(observation, maxToolOutputChars);
  run.answer(callId, answer);
  noteExposure(run, prepared, answer);
  return { callId, toolName, result: observation, ...(artifact && { artifact }), durationMs };
}

/** Carries out one call that was claimed. Whatever goes wrong with the tool is its result. */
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

/** Why a call has no end of its own. */
export const ENDED = { timed_out: 'AGENT_TOOL_TIMED_OUT', cancelled: 'AGENT_TOOL_CANCELLED' } as const;

async function invokeElsewhere(
  run: ActiveRun,
  { prepared, row }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const { tool, arguments: args } = prepared;
  const isUnasked = row.approval === 'not_required' && run.permissionMode !== 'full_access';
  const isChange = tool.risk === 'write' || tool.risk === 'destructive';
  try {
    const context = { ...toolContextOf(run, prepared, lifetime), isUnasked };
    if (lifetime.end) return endedResult(lifetime.end);
    const result = await withServerFacts(run, context, await tool.execute(context, args));
    // A change may have been made all the same, and only the tool can say so.
    if (!lifetime.end || (isChange && result.ok)) return result;
    return endedResult(lifetime.end, isChange ? result.data : undefined);
  } catch (error) {
    const { targetRef } = prepared;
    // Also when the run has ended: who begins anew would meet what is still at work.
    if (error instanceof CommandError && error.left && targetRef?.kind === 'terminal')
      followLeftCommand(run.id, targetRef.connectionId, error.left);
    const data = isChange && mayBeDone(error, lifetime.end) ? { status: 'unknown' } : undefined;
    if (lifetime.end) return endedResult(lifetime.end, data);
    return { ok: false, error: messageOf(error), ...(data && { data }) };
  }
}

/** Calls that run side by side tell of it once. */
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
  // The model can do without them.
  const server = await readServerFacts(context).catch(() => undefined);
  return { ...result, ...(server && { server }) };
}

/** Of a command it is known whether it was killed; whatever else was under way may have come to its end. */
const mayBeDone = (error: unknown, end: CallLifetime['end']): boolean =>
  error instanceof CommandError ? error.code === 'COMMAND_UNKNOWN' : end !== undefined;

function endedResult(end: keyof typeof ENDED, said?: unknown): AgentToolResult {
  const data = said ?? (end === 'cancelled' ? { status: end } : undefined);
  return { ok: false, error: say(ENDED[end]), ...(data !== undefined && { data }) };
}

/**
 * Carries out a call on this machine. Whatever was waited for may have changed what is allowed, so all of it is asked
 * once more before the tool begins.
 */
async function invokeHere(
  run: ActiveRun,
  { prepared: { call }, row }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const operation = new Operation();
  let hasBegun = false;
  try {
    // Anew, so that the operation itself ends with this call.
    const prepared = await prepareCall(run, call, lifetime.signal);
    if (prepared.localCall) lifetime.endWith(prepared.localCall.signal);
    // What the person has approved isn't asked again, but an allowance that rests on a grant may have ended.
    const decision = run.dependencies.policy.evaluate(prepared);
    if (decision === 'deny' || (decision === 'ask' && row.approval !== 'approved'))
      throw contextError('LOCAL_AGENT_PERMISSION_DENIED');
    assertSameCall({ prepared, row });
    await assertStillShown(prepared, lifetime.signal);
    operation.register(run, prepared, lifetime);
    const context = toolContextOf(run, prepared, lifetime);
    if (lifetime.end) throw new AgentCancelled(say('AGENT_CANCELLED'));
    hasBegun = true;
    const result = localResult(await prepared.tool.execute(context, prepared.arguments));
    // Of a change that was stopped only the tool can tell how far it has come.
    const isRead = prepared.tool.localExecutionClass === 'read';
    const left = prepared.localCall?.left?.();
    // Somebody may have stopped it while it was being left.
    if (lifetime.end) left?.cancel();
    return operation.settle(lifetime.end && isRead ? localFailure(lifetime.end) : result, left);
  } catch (error) {
    // Once it has begun, a failure proves neither that nothing was done nor that all of it has ended.
    if (hasBegun) return operation.lose(error);
    if (lifetime.end) return operation.settle(localFailure(lifetime.end));
    return operation.settle(localFailure('failed', localAgentContextErrorCode(error)));
  }
}

async function assertStillShown({ call, localCall }: PreparedCall, signal: AbortSignal): Promise<void> {
  if (!localCall || !call.found) return;
  try {
    await assertAsShown(call.found, onThisMachine(localCall, signal));
  } catch {
    throw contextError('LOCAL_AGENT_FILE_CONFLICT');
  }
}

/** What the session of a call knows of it. It hears of the end only when nothing of the call is left. */
class Operation {
  private resolve: (outcome: LocalAgentOutcome | Promise<LocalAgentOutcome>) => void = () => {};
  private reject: (error: Error) => void = () => {};
  private left: LeftOperation | undefined;

  register(run: ActiveRun, { call, targetRef }: PreparedCall, { cancel }: CallLifetime): void {
    if (targetRef?.kind !== 'local') throw contextError('LOCAL_AGENT_CONTEXT_MISMATCH');
    const settled = new Promise<LocalAgentOutcome>((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    // Whoever waits for it hears of a failure.
    settled.catch(() => {});
    run.request.localExecution?.registerOperation({
      ...{ runId: run.id, operationId: call.id, target: targetRef },
      cancel: () => {
        cancel();
        this.left?.cancel();
      },
      settled,
    });
  }

  settle(result: AgentToolResult, left?: LeftOperation): AgentToolResult {
    this.left = left;
    if (left) this.resolve(left.settled);
    const status = toolResultStatus(result);
    const isTold = status === 'unknown' || status === 'cancelled';
    this.resolve(isTold ? status : result.ok ? 'completed' : 'failed');
    return result;
  }

  /** The error can tell when nothing of the call is left. */
  lose(error: unknown): AgentToolResult {
    this.reject(error instanceof LocalAgentContextError ? error : contextError('LOCAL_AGENT_RESULT_UNKNOWN'));
    return localFailure('unknown');
  }
}

/** All that a tool gets. Throws when what the run may act on has changed. */
export function toolContextOf(
  run: ActiveRun,
  { call, tool, targetRef, localCall, arguments: args }: PreparedCall,
  { signal, waiting }: CallLifetime,
): AgentToolContext {
  const { boundTargets, platformCapabilities } = run.checkpoint;
  const { executionRouter, knowledgeRouter } = run.dependencies;
  return {
    runId: run.id,
    toolCallId: call.id,
    ...(targetRef?.kind === 'terminal' && { terminalId: targetRef.connectionId }),
    ...(targetRef && { targetRef }),
    boundTargets,
    boundResources: run.boundResources(),
    requiredCapabilities: tool.requiredCapabilities ?? [],
    platformCapabilities,
    executionRouter,
    knowledgeRouter,
    asRoot: args.asRoot === true,
    signal,
    waiting,
    ...(localCall && { localCall }),
  };
}

const LOCAL_CODES = {
  unknown: 'LOCAL_AGENT_RESULT_UNKNOWN',
  cancelled: 'LOCAL_AGENT_CANCELLED',
  timed_out: 'LOCAL_AGENT_TIMED_OUT',
};
type UncertainStatus = keyof typeof LOCAL_CODES;

/** A call whose end is uncertain never counts as one that has merely failed. */
function toolResultStatus(result: AgentToolResult): AgentToolCallStatus {
  // What has been read on a server can have a status of its own.
  const isItsEnd = isLocalResult(result) || !result.ok;
  const status = isItsEnd && isPlainRecord(result.data) ? result.data.status : undefined;
  if (isUncertain(status)) return status;
  return result.ok ? 'completed' : 'failed';
}

const isUncertain = (status: unknown): status is UncertainStatus =>
  typeof status === 'string' && Object.hasOwn(LOCAL_CODES, status);

/** A call on this machine that the program itself has ended, or kept from beginning. */
function localFailure(
  status: UncertainStatus | 'failed',
  code = status === 'failed' ? 'LOCAL_AGENT_INTERNAL_ERROR' : LOCAL_CODES[status],
): AgentToolResult {
  return { ok: false, data: { status, code }, error: code, metadata: { localWorkspace: true } };
}

/** What a tool on this machine says, without its own words for a failure: they may hold what no record should. */
function localResult({ ok, data, error }: AgentToolResult): AgentToolResult {
  const known = isPlainRecord(data) ? data : {};
  const metadata = { localWorkspace: true };
  if (ok) return { ok, data: known, metadata };
  const code = localAgentContextErrorCode(error ?? known.code);
  return { ok, data: { ...known, code }, error: code, metadata };
}

/** Nobody can say how a call ended that had begun, so the run ends with it. */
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
  const reason = say('AGENT_NOT_CARRIED_OUT');
  run.dependencies.store.cancelUnbegunToolCalls(run.id, reason);
  const answered = new Set(checkpoint.messages.map(({ toolCallId }) => toolCallId));
  for (const call of checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls))
    if (!answered.has(call.id)) run.refuse(call, reason);
}
