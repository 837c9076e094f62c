/**
 * Every call of a model on this machine goes through here. Its arguments are resolved and frozen, and
 * everything is looked at anew right before the call is carried out.
 */
import { hasAgentCapabilities } from '../../../rules/agent_capabilities';
import { freezeCall } from '../policy/frozen_call';
import { LocalAgentContextError, localAgentContextErrorCode } from '../policy/local_errors';
import { hashLocalCall } from '../policy/local_hash';
import { agentResourceRefKey } from '../policy/resource_refs';
import type { AgentFileChangeStore } from '../records/file_changes';
import { LOCAL_NATIVE_ADAPTER, LOCAL_WSL_ADAPTER } from '../resources/adapters';
import type { LocalAgentCallRequest, LocalCall } from '../tools/local_execution';
import type { AgentTool } from '../tools/tool';
import { CALL_PREPARERS } from './call_preparers';
import { requireOwnTarget, withCode } from './calls/call_checks';
import type { LocalNativeCallContext } from './calls/call_context';
import { failedResult } from './calls/failed_result';

/**
 * Preparing a call changes nothing on the machine. Prepared again with its resolved arguments, a call keeps
 * its digest.
 */
export async function prepareLocalNativeCall(
  context: LocalNativeCallContext,
  request: LocalAgentCallRequest,
  files: AgentFileChangeStore,
): Promise<LocalCall> {
  // Asked here, after preparing and before each execution, because the session may end during any
  // wait in between.
  context.assertCurrent();
  const { runId, snapshot, environment, signal } = context;
  const { definition, version: toolVersion, localExecutionClass: executionClass } = request.tool;
  const { name: toolName } = definition;
  const prepare = CALL_PREPARERS[environment.environmentKind].get(toolName);
  // The kind of environment chooses the table of preparers, so a name known to one kind may be
  // unknown to the other. Whatever fails here gets the same code, before the arguments are looked
  // at.
  if (!prepare || !executionClass || !isServed(request.tool, environment) || !isOfContext(request, context))
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const operation = await prepare(context, request.arguments, files);
  // Preparing waits on other work, so what held at the start may no longer hold. The signal is
  // asked separately, to give a cancelled call its own code.
  context.assertCurrent();
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  await operation.reach(signal);
  requireOwnTarget(operation.arguments.targetRef, snapshot);

  // Does not wait, so the frozen call can use it whenever its digest is asked for. `reach` is the
  // part that waits and has to run before it.
  const assertCurrent = () =>
    withCode(() => {
      context.assertCurrent();
      operation.assertCurrent();
    });
  const tool = { toolName, toolVersion, executionClass };
  // Run, snapshot, tool and arguments go into the digest. The id of the call isn't handed over,
  // nor are the optional functions added below.
  const hash = (args: Record<string, unknown>) => hashLocalCall(runId, snapshot, tool, args);
  return {
    ...freezeCall(operation.arguments, hash, assertCurrent),
    ...{ toolName, signal },
    ...(operation.changesProgram && { changesProgram: true }),
    ...(operation.look && { look: operation.look }),
    ...(operation.readText && { readText: operation.readText }),
    ...(operation.left && { left: operation.left }),
    async execute(caller) {
      try {
        // After this wait come only steps that don't wait, up to the start of `operation.execute`.
        // Another `await` among them would let the session change between the check and the work.
        await operation.reach(caller);
        assertCurrent();
        if (caller.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
      } catch (error) {
        // Failed checks become a result. The execution itself stands outside of the `try`, so its
        // rejection reaches the caller as it is.
        return failedResult(localAgentContextErrorCode(error));
      }
      return operation.execute(caller);
    },
  };
}

function isServed(
  { targetKinds, executionAdapterIds, requiredCapabilities }: AgentTool,
  environment: LocalNativeCallContext['environment'],
): boolean {
  const { id } = environment.environmentKind === 'wsl' ? LOCAL_WSL_ADAPTER : LOCAL_NATIVE_ADAPTER;
  // A tool that names no target kinds or no adapters counts as not served.
  const isForIt = targetKinds?.includes('local') && executionAdapterIds?.includes(id);
  return Boolean(isForIt) && hasAgentCapabilities(environment, requiredCapabilities);
}

function isOfContext(
  { runId, callId, target }: LocalAgentCallRequest,
  { runId: ownRunId, operationId, snapshot }: LocalNativeCallContext,
): boolean {
  // Targets are objects, and equal ones need not be the same object, so their keys are compared.
  const isSameTarget = agentResourceRefKey(target) === agentResourceRefKey(snapshot.target);
  return runId === ownRunId && callId === operationId && isSameTarget;
}
