/** Results for calls that don't end as they should, in the form that the records and the model get. */
import { isPlainRecord } from '../../../../rules/records';
import type { AgentToolCallStatus } from '../../../../types/agent_tool_call';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { isLocalResult } from '../../policy/local_audit';
import { localAgentContextErrorCode } from '../../policy/local_errors';

/** The texts for a call that was ended before it had a result. */
export const ENDED = { timed_out: 'AGENT_TOOL_TIMED_OUT', cancelled: 'AGENT_TOOL_CANCELLED' } as const;

const LOCAL_CODES = {
  unknown: 'LOCAL_AGENT_RESULT_UNKNOWN',
  cancelled: 'LOCAL_AGENT_CANCELLED',
  timed_out: 'LOCAL_AGENT_TIMED_OUT',
};
type UncertainStatus = keyof typeof LOCAL_CODES;

/**
 * The status that the record of a call gets. A call whose end is uncertain never counts as one that has
 * merely failed.
 */
export function toolResultStatus(result: AgentToolResult): AgentToolCallStatus {
  // The data that was read on a server may have a member `status`, which says nothing about the call.
  const isItsEnd = isLocalResult(result) || !result.ok;
  const status = isItsEnd && isPlainRecord(result.data) ? result.data.status : undefined;
  if (isUncertain(status)) return status;
  return result.ok ? 'completed' : 'failed';
}

const isUncertain = (status: unknown): status is UncertainStatus =>
  typeof status === 'string' && Object.hasOwn(LOCAL_CODES, status);

/** The result of a call on this machine that the program itself has ended, or kept from beginning. */
export function localFailure(
  status: UncertainStatus | 'failed',
  code = status === 'failed' ? 'LOCAL_AGENT_INTERNAL_ERROR' : LOCAL_CODES[status],
): AgentToolResult {
  return { ok: false, data: { status, code }, error: code, metadata: { localWorkspace: true } };
}

/**
 * The result of a tool on this machine, without its own words for a failure: they may hold what no record
 * should.
 */
export function localResult({ ok, data, error }: AgentToolResult): AgentToolResult {
  const known = isPlainRecord(data) ? data : {};
  const metadata = { localWorkspace: true };
  if (ok) return { ok, data: known, metadata };
  const code = localAgentContextErrorCode(error ?? known.code);
  return { ok, data: { ...known, code }, error: code, metadata };
}
