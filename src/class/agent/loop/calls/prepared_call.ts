import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import type { AskedToolCall } from '../../../../types/agent_message';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import type { FrozenCall } from '../../policy/frozen_call';
import type { LocalCall } from '../../tools/local_execution';
import type { AgentTool } from '../../tools/tool';

/** A call as it would be carried out, and as it is decided on. */
export interface PreparedCall extends FrozenCall {
  runId: string;
  permissionMode: AgentPermissionMode;
  /** For a call on this machine, the arguments are those that were resolved there. */
  call: AskedToolCall;
  tool: AgentTool;
  /** Absent for a tool that acts on no resource. */
  targetRef?: AgentResourceRef | undefined;
  /** The same as in the run's checkpoint. */
  exposedTo?: readonly string[] | undefined;
  /** The call goes to an address that the model may have put together from what it has read. */
  hasMadeUpAddress?: boolean;
  /** Only calls on this machine have this. */
  localCall?: LocalCall;
  /** The same as in `LocalCall`. */
  changesProgram?: boolean | undefined;
}
