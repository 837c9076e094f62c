import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { AgentCancelled } from '../../cancellation';
import {
  LocalAgentContextError,
  LocalAgentPermissionError,
  localAgentContextErrorCode,
} from '../../policy/local_errors';
import { baselineLocalAgentPolicy } from '../../policy/local_permissions';
import type { LocalAgentOutcome } from '../../tools/local_execution';
import type { ActiveRun } from '../active_run';
import { type AdmittedCall, isSameCall } from './call_identity';
import type { CallLifetime } from './call_lifetime';
import { prepareCall } from './call_preparation';
import { toolContextOf } from './tool_context';
import { localFailure, localResult, toolResultStatus } from './tool_results';

/**
 * Carries out a call on this machine. Whatever was waited for may have changed what is allowed, so all of it is asked
 * once more before the tool begins.
 */
export async function invokeLocalTool(
  run: ActiveRun,
  { prepared: { call }, row }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const operation = new Operation();
  let hasBegun = false;
  try {
    // Anew, so that the operation itself ends with this call.
    const prepared = await prepareCall(run, call, lifetime.signal);
    const admitted = { prepared, row };
    assertUnchanged(admitted);
    if (prepared.localPermission) lifetime.endWith(prepared.localPermission.signal);
    await assertStillAllowed(run, admitted);
    run.assertLocalRun();
    assertUnchanged(admitted);
    operation.register(run, admitted, lifetime);
    const context = toolContextOf(run, prepared, lifetime.signal);
    assertUnchanged(admitted);
    if (lifetime.end) throw new AgentCancelled('Agent 运行已取消');
    hasBegun = true;
    const result = localResult(await prepared.tool.execute(context, prepared.arguments));
    // Of a change that was stopped only the tool can tell how far it has come.
    const isRead = prepared.tool.localExecutionClass === 'read';
    return operation.settle(lifetime.end && isRead ? localFailure(lifetime.end) : result);
  } catch (error) {
    // Once it has begun, a failure proves neither that nothing was done nor that all of it has ended.
    if (hasBegun) return operation.lose(error);
    if (lifetime.end) return operation.settle(localFailure(lifetime.end));
    return operation.settle(localFailure('failed', localAgentContextErrorCode(error)));
  }
}

function assertUnchanged(admitted: AdmittedCall): void {
  if (!isSameCall(admitted)) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
}

/** What the person has approved isn't asked again, but an allowance that rests on a grant may have ended. */
async function assertStillAllowed(run: ActiveRun, { prepared, row }: AdmittedCall): Promise<void> {
  const { tool, localPermission } = prepared;
  const baseline = baselineLocalAgentPolicy(tool.localExecutionClass, localPermission?.call.permissionMode);
  const isAllowed =
    baseline !== 'deny' &&
    (row.approval === 'approved' ||
      (row.approval === 'not_required' &&
        (await run.dependencies.policy.evaluate(tool, prepared)) === 'allow'));
  if (!isAllowed) throw new LocalAgentPermissionError('LOCAL_AGENT_PERMISSION_DENIED');
}

/** What the session of a call knows of it. It hears of the end only when nothing of the call is left. */
class Operation {
  private resolve: (outcome: LocalAgentOutcome) => void = () => {};
  private reject: (error: Error) => void = () => {};

  register(run: ActiveRun, { prepared }: AdmittedCall, { cancel }: CallLifetime): void {
    const { call, targetRef } = prepared;
    if (targetRef?.kind !== 'local') throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
    const settled = new Promise<LocalAgentOutcome>((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    // Whoever waits for it hears of a failure.
    settled.catch(() => {});
    run.request.localExecution?.registerOperation({
      ...{ runId: run.id, operationId: call.id, target: targetRef },
      cancel,
      settled,
    });
  }

  settle(result: AgentToolResult): AgentToolResult {
    const status = toolResultStatus(result);
    const isTold = status === 'unknown' || status === 'cancelled';
    this.resolve(isTold ? status : result.ok ? 'completed' : 'failed');
    return result;
  }

  /** The error can tell when nothing of the call is left. */
  lose(error: unknown): AgentToolResult {
    this.reject(
      error instanceof LocalAgentContextError
        ? error
        : new LocalAgentContextError('LOCAL_AGENT_RESULT_UNKNOWN'),
    );
    return localFailure('unknown');
  }
}
