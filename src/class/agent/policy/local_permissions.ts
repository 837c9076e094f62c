/** What the agent may do on this machine, by the kind of its tool and the permission mode of the run. */
import {
  AGENT_GRANT_SCOPES,
  type AgentGrantScope,
  type AgentPolicyDecision,
  LOCAL_EXECUTION_CLASSES,
  type LocalExecutionClass,
} from '../../../rules/agent_permissions';
import { AGENT_PERMISSION_MODES, type AgentPermissionMode } from '../../../rules/permission_modes';
import { LocalAgentContextError } from './local_errors';

/** A class or a mode that isn't known is denied. */
export function baselineLocalAgentPolicy(executionClass: unknown, mode: unknown): AgentPolicyDecision {
  if (!isExecutionClass(executionClass) || !isPermissionMode(mode) || executionClass === 'forbidden')
    return 'deny';
  if (executionClass === 'read') return 'allow';
  if (mode === 'read_only') return 'deny';
  if (mode === 'full_access' || (mode === 'auto' && executionClass === 'bounded_mutation')) return 'allow';
  return 'ask';
}

/** Decides the same for one tool. A call that nobody could approve is refused at once. */
export function decideByLocalClass(
  executionClass: unknown,
  mode: unknown,
  declared?: readonly AgentGrantScope[],
): AgentPolicyDecision {
  const decision = baselineLocalAgentPolicy(executionClass, mode);
  const canBeApproved = allowedLocalAgentGrantScopes(executionClass, declared).length > 0;
  return decision === 'ask' && !canBeApproved ? 'deny' : decision;
}

/** How far an approval can reach, of the scopes that the tool declares. No approval ever covers all its calls. */
export function allowedLocalAgentGrantScopes(
  executionClass: unknown,
  declared?: readonly AgentGrantScope[],
): AgentGrantScope[] {
  if (!isExecutionClass(executionClass) || executionClass === 'read' || executionClass === 'forbidden')
    return [];
  const isAllowed: Partial<Record<AgentGrantScope, boolean>> = {
    once: declared?.includes('once') ?? true,
    call_signature: executionClass === 'bounded_mutation' && declared?.includes('call_signature'),
  };
  return AGENT_GRANT_SCOPES.filter((scope) => isAllowed[scope]);
}

export function assertLocalAgentGrantScope(
  executionClass: unknown,
  scope: unknown,
  declared?: readonly AgentGrantScope[],
): void {
  const allowed: unknown[] = allowedLocalAgentGrantScopes(executionClass, declared);
  if (!allowed.includes(scope)) throw new LocalAgentContextError('LOCAL_AGENT_PERMISSION_DENIED');
}

function isExecutionClass(value: unknown): value is LocalExecutionClass {
  return LOCAL_EXECUTION_CLASSES.includes(value as LocalExecutionClass);
}

export function isPermissionMode(value: unknown): value is AgentPermissionMode {
  return AGENT_PERMISSION_MODES.includes(value as AgentPermissionMode);
}
