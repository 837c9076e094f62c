/** Carries out calls on this machine. */
import { say } from '../../../../common/say';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { AgentCancelled } from '../../cancellation';
import { contextError, LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import type { LeftOperation, LocalAgentOutcome } from '../../tools/local_execution';
import { assertAsShown, onThisMachine } from '../../tools/unasked_changes';
import type { ActiveRun } from '../active_run';
import { type AdmittedCall, assertSameCall, toolContextOf } from './admitted_call';
import { localFailure, localResult, toolResultStatus } from './call_end';
import type { CallLifetime } from './call_lifetime';
import { prepareCall } from './prepare';
import type { PreparedCall } from './prepared_call';

/**
 * Carries out one call. What is allowed may have changed while it waited, so everything is checked once more
 * before the tool begins.
 */
export async function invokeHere(
  run: ActiveRun,
  { prepared: { call }, row }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const operation = new Operation();
  let hasBegun = false;
  try {
    // The call is prepared anew with its own signal, so that the operation itself ends with this call.
    const prepared = await prepareCall(run, call, lifetime.signal);
    if (prepared.localCall) lifetime.endWith(prepared.localCall.signal);
    // A call that the person has approved isn't asked about again. But if it was allowed by an earlier grant,
    // that may have ended.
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
    // If a change was stopped, only the tool can tell how far it has come.
    const isRead = prepared.tool.localExecutionClass === 'read';
    const left = prepared.localCall?.left?.();
    // The call may have been stopped while the tool was leaving something running.
    if (lifetime.end) left?.cancel();
    return operation.settle(lifetime.end && isRead ? localFailure(lifetime.end) : result, left);
  } catch (error) {
    // Once the tool has begun, a failure proves neither that nothing was done nor that all of it has ended.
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

/**
 * The operation that a session knows of a call. The session hears of its end only when nothing of the call is
 * left.
 */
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
    // A failure is handled by those who wait for the operation, so here it is no error.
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
    const status = toolResultStatus(result);
    const isTold = status === 'unknown' || status === 'cancelled';
    this.resolve(left?.settled ?? (isTold ? status : result.ok ? 'completed' : 'failed'));
    return result;
  }

  /** Ends the operation with the error, which can tell when nothing of the call is left. */
  lose(error: unknown): AgentToolResult {
    this.reject(error instanceof LocalAgentContextError ? error : contextError('LOCAL_AGENT_RESULT_UNKNOWN'));
    return localFailure('unknown');
  }
}
