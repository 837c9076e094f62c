/*
 * Turns whatever was thrown into a message and a code for the page. Codes for this machine are
 * looked for first, because `codeOf` would give most such errors the general code and
 * `tellFailure` would add a text.
 */
import { AgentRefusal } from '../class/agent/refusal';
import { CodedError, MissingRecord } from '../common/errors';
import { tellFailure } from '../common/tell_failure';
import { AGENT_ERROR_CODES, type AgentErrorCode } from '../rules/agent_error_codes';

/** Describes an error for the page. For one on this machine the page only gets the code. */
export function agentApiError(error: unknown): { message: string; code: AgentErrorCode } {
  const local = localCodeOf(error);
  if (local) return { message: local, code: local };
  return { message: tellFailure(error), code: codeOf(error) };
}

function codeOf(error: unknown): AgentErrorCode {
  if (error instanceof AgentRefusal) return error.code;
  return error instanceof MissingRecord ? 'AGENT_NOT_FOUND' : 'AGENT_INTERNAL_ERROR';
}

function localCodeOf(error: unknown): AgentErrorCode | undefined {
  if (!(error instanceof CodedError)) return undefined;
  if (error.code === 'LOCAL_CALLER_FORBIDDEN') return 'LOCAL_AGENT_CALLER_INVALID';
  // A code has to have the prefix and be in the list as well. Another one, such as the number
  // 1004, gives undefined here, and the error is then described by `codeOf` and `tellFailure`.
  return AGENT_ERROR_CODES.find((code) => code.startsWith('LOCAL_AGENT_') && code === error.code);
}
