import type { AgentModelToolCall } from '../../../../types/agent_message';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import { AgentCancelled } from '../../cancellation';
import {
  createLocalAgentPermissionBinding,
  hashLocalAgentPermissionBinding,
} from '../../policy/local_binding';
import { LocalAgentContextError, LocalAgentPermissionError } from '../../policy/local_errors';
import { allowedLocalAgentGrantScopes } from '../../policy/local_permissions';
import { agentResourceRefKey, parseAgentResourceRef } from '../../policy/resource_refs';
import type { LocalAgentPreparedCall } from '../../tools/local_execution';
import type { AgentTool } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import type { PreparedCall } from './call_preparation';

interface LocalCallInput {
  call: AgentModelToolCall;
  tool: AgentTool;
  args: Record<string, unknown>;
  targetRef: AgentLocalResourceRef;
  signal: AbortSignal;
}

/** Has this machine resolve a call, and takes nothing but exactly the call that was asked for. */
export async function prepareLocalCall(
  run: ActiveRun,
  input: LocalCallInput,
): Promise<Pick<PreparedCall, 'call' | 'arguments' | 'localPermission' | 'hash'>> {
  const { call, tool, args, targetRef, signal } = input;
  const port = run.request.localExecution;
  if (!port || !tool.localExecutionClass)
    throw new LocalAgentPermissionError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  // With this call's own id, so that no other call's approval can be used for it.
  const asked = { runId: run.id, callId: call.id, target: targetRef, tool, signal };
  const prepared = await port.prepareCall({ ...asked, arguments: { ...args, targetRef } });
  run.assertLocalRun();
  if (prepared.signal.aborted) throw new AgentCancelled('Agent 运行已取消');
  if (!isSameCall(run, input, prepared)) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  const { call: resolved, authority } = prepared;
  const hash = () => hashLocalAgentPermissionBinding(createLocalAgentPermissionBinding(resolved, authority));
  // Throws where the facts don't hold.
  hash();
  const { normalizedArguments } = resolved;
  return {
    call: { ...call, arguments: JSON.stringify(normalizedArguments) },
    arguments: normalizedArguments,
    localPermission: prepared,
    hash,
  };
}

const SESSION_FIELDS = [
  'sessionId',
  'environmentRevision',
  'authorizationEpoch',
  'permissionMode',
  'pathStyle',
] as const;

function isSameCall(
  run: ActiveRun,
  { call, tool, targetRef }: LocalCallInput,
  { call: resolved }: LocalAgentPreparedCall,
): boolean {
  const key = agentResourceRefKey(targetRef);
  const session = run.localSnapshots.find(({ target }) => agentResourceRefKey(target) === key);
  const { name, version, executionClass, approvalScopes } = resolved.tool;
  const scopes = allowedLocalAgentGrantScopes(executionClass, approvalScopes);
  return (
    resolved.runId === run.id &&
    resolved.callId === call.id &&
    SESSION_FIELDS.every((field) => resolved[field] === session?.[field]) &&
    agentResourceRefKey(resolved.target) === key &&
    name === tool.definition.name &&
    version === tool.version &&
    executionClass === tool.localExecutionClass &&
    scopes.join() === allowedLocalAgentGrantScopes(tool.localExecutionClass, tool.approvalScopes).join() &&
    agentResourceRefKey(parseAgentResourceRef(resolved.normalizedArguments.targetRef)) === key
  );
}
