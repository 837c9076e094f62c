/*
 * Turns the code of a failure into a tool result whose data holds the same code beside a status.
 */
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { AgentToolResult } from '../../../../types/agent_tool_result';

const STOPPED: Partial<Record<LocalAgentContextCode, 'cancelled' | 'timed_out'>> = {
  LOCAL_AGENT_CANCELLED: 'cancelled',
  LOCAL_AGENT_TIMED_OUT: 'timed_out',
};

/** The result of a call that failed before it changed anything. */
export function failedResult(code: LocalAgentContextCode): AgentToolResult {
  return { ok: false, error: code, data: describeFailure(code) };
}

export const describeFailure = (code: LocalAgentContextCode) => ({ status: statusOfFailure(code), code });

/**
 * Codes without an entry in `STOPPED` count as `failed`; LOCAL_AGENT_TIMED_OUT has one and gives
 * `timed_out`.
 */
export const statusOfFailure = (code: LocalAgentContextCode) => STOPPED[code] ?? 'failed';
