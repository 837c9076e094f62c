import type { AgentPolicyDecision } from '../../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import type { LocalAgentPreparedCall } from '../../tools/local_execution';
import type { AgentTool } from '../../tools/tool';

/** One call that is to be decided on. */
export interface AgentPolicyContext {
  runId: string;
  permissionMode: AgentPermissionMode;
  /** Of a call on a saved host. */
  terminalId?: string;
  /** Absent for a tool that acts on no resource. */
  targetRef?: AgentResourceRef;
  /** As the tool will get them, the target included. */
  arguments: Record<string, unknown>;
  /** Of a call on this machine, and only of one. */
  localPermission?: Pick<LocalAgentPreparedCall, 'call' | 'authority'>;
}

export interface AgentPolicy {
  /** Fails when the facts that it rests on no longer hold. */
  evaluate(tool: AgentTool, context: AgentPolicyContext): AgentPolicyDecision | Promise<AgentPolicyDecision>;
}
