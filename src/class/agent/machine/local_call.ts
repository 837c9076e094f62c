/**
 * The one way from a model's call to this machine: what it means is resolved and frozen, and everything is checked anew
 * right before it is carried out.
 */
import { hasAgentCapabilities } from '../../../rules/agent_capabilities';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import {
  createLocalAgentPermissionBinding,
  type LocalAgentAuthority,
  type LocalAgentResolvedCall,
  type LocalAgentTool,
} from '../policy/local_binding';
import {
  LocalAgentContextError,
  LocalAgentPermissionError,
  localAgentContextErrorCode,
} from '../policy/local_errors';
import { hashLocalAgentPermissionArguments } from '../policy/local_hash';
import { agentResourceRefKey } from '../policy/resource_refs';
import type { AgentFileChangeStore } from '../records/file_changes';
import { LOCAL_NATIVE_ADAPTER, LOCAL_WSL_ADAPTER } from '../resources/adapters';
import type { LocalAgentCallRequest, LocalAgentPreparedCall } from '../tools/local_execution';
import type { AgentTool } from '../tools/tool';
import { CALL_PREPARERS } from './call_preparers';
import { requireOwnTarget } from './calls/call_checks';
import type { LocalNativeCallContext } from './calls/call_context';
import { failedResult } from './calls/failed_result';
import type { PreparedNativeOperation } from './calls/prepared_operation';

interface LocalCallDependencies {
  /** The tool as it is registered at that moment. */
  resolveTool(name: string): AgentTool | undefined;
  files: AgentFileChangeStore;
}

/** Changes nothing on the machine. Prepared anew with what it resolved, a call stays the same one. */
export async function prepareLocalNativeCall(
  context: LocalNativeCallContext,
  request: LocalAgentCallRequest,
  dependencies: LocalCallDependencies,
): Promise<LocalAgentPreparedCall> {
  context.assertCurrent();
  const { environment, signal } = context;
  const { name } = request.tool.definition;
  const tool = dependencies.resolveTool(name);
  const described = describeTool(tool);
  const prepare = CALL_PREPARERS[environment.environmentKind].get(name);
  if (!described || !isServed(tool, environment) || !isOfContext(request, context) || !prepare)
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const operation = await prepare(context, request.arguments, dependencies.files);
  context.assertCurrent();
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  await operation.reach(signal);
  return freezeCall(context, described, operation, dependencies);
}

function freezeCall(
  context: LocalNativeCallContext,
  tool: LocalAgentTool,
  operation: PreparedNativeOperation,
  { resolveTool }: LocalCallDependencies,
): LocalAgentPreparedCall {
  const { runId, operationId: callId, snapshot, environment } = context;
  const { sessionId, target, environmentRevision, authorizationEpoch, permissionMode, pathStyle } = snapshot;
  const session = { runId, sessionId, target: { ...target }, authorizationEpoch, permissionMode, pathStyle };
  const normalizedArguments = structuredClone(operation.arguments);
  requireOwnTarget(normalizedArguments.targetRef, snapshot);
  const hash = (args: Record<string, unknown>) => hashLocalAgentPermissionArguments(args, pathStyle);
  const argumentHash = hash(normalizedArguments);
  const call: LocalAgentResolvedCall = { ...session, callId, environmentRevision, tool, normalizedArguments };

  const authority: LocalAgentAuthority = (candidate) => {
    context.assertCurrent();
    operation.assertCurrent();
    for (const present of [candidate.normalizedArguments, operation.arguments])
      if (hash(present) !== argumentHash) throw new LocalAgentPermissionError('LOCAL_AGENT_CONTEXT_MISMATCH');
    const registered = resolveTool(candidate.tool.name);
    return {
      ...session,
      environmentRevision: environment.revision,
      tool: describeTool(registered),
      environmentAvailable: environment.availability === 'ready',
      capabilityAvailable:
        isServed(registered, environment) &&
        hasAgentCapabilities(environment, registered?.requiredCapabilities),
      // The context and the operation have just vouched for the rest.
      hardConstraintsValid: true,
      runActive: true,
      sessionReady: true,
    };
  };
  // Throws where the call may not be carried out.
  const assertAllowed = () => void createLocalAgentPermissionBinding(call, authority);
  assertAllowed();

  const execute = async (signal: AbortSignal): Promise<AgentToolResult> => {
    try {
      await operation.reach(signal);
      assertAllowed();
      if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
    } catch (error) {
      return failedResult(localAgentContextErrorCode(error));
    }
    return operation.execute(signal);
  };
  return { call, authority, signal: context.signal, execute };
}

/** Undefined for a tool that doesn't act on this machine. */
function describeTool(tool: AgentTool | undefined): LocalAgentTool | undefined {
  if (!tool?.localExecutionClass || !tool.targetKinds?.includes('local')) return undefined;
  const { definition, version, localExecutionClass: executionClass, approvalScopes } = tool;
  return { name: definition.name, version, executionClass, approvalScopes };
}

function isServed(
  tool: AgentTool | undefined,
  { environmentKind }: LocalNativeCallContext['environment'],
): boolean {
  const { id } = environmentKind === 'wsl' ? LOCAL_WSL_ADAPTER : LOCAL_NATIVE_ADAPTER;
  return tool?.executionAdapterIds?.includes(id) ?? false;
}

function isOfContext(
  { runId, callId, target }: LocalAgentCallRequest,
  { runId: ownRunId, operationId, snapshot }: LocalNativeCallContext,
): boolean {
  const isSameTarget = agentResourceRefKey(target) === agentResourceRefKey(snapshot.target);
  return runId === ownRunId && callId === operationId && isSameTarget;
}
