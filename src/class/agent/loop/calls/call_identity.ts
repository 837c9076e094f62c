/** Ties what is about to be carried out to what was written down, and so to what the person has approved. */
import { Refusal } from '../../../../common/errors';
import { LocalAgentContextError, LocalAgentPermissionError } from '../../policy/local_errors';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import type { PreparedCall } from './call_preparation';

/** A call that may be carried out, with its record. */
export interface AdmittedCall {
  prepared: PreparedCall;
  row: AgentToolCallRow;
}

/** Throws when the run can't be trusted any more. */
export function assertCallIdentity({ prepared, row }: AdmittedCall): void {
  const isLocal = prepared.localPermission !== undefined;
  if (!isSameTool(prepared, row)) {
    throw isLocal
      ? new LocalAgentPermissionError('LOCAL_AGENT_PERMISSION_DENIED')
      : new Refusal('工具或版本已变化，请重新发起审批');
  }
  if (!isSameAction(prepared, row)) {
    throw isLocal
      ? new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH')
      : new Refusal('工具参数、目标或临时执行内容已失效，请重新发起审批');
  }
}

export function isSameCall({ prepared, row }: AdmittedCall): boolean {
  return isSameTool(prepared, row) && isSameAction(prepared, row);
}

function isSameTool({ call, tool }: PreparedCall, row: AgentToolCallRow): boolean {
  return (
    row.callId === call.id &&
    row.toolName === call.name &&
    row.toolVersion === tool.version &&
    row.risk === tool.risk
  );
}

function isSameAction(prepared: PreparedCall, row: AgentToolCallRow): boolean {
  const targetRef = prepared.targetRef ? JSON.stringify(prepared.targetRef) : '';
  return row.argumentHash === prepared.hash() && row.targetRef === targetRef;
}
