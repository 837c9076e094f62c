import { localFileErrorCode } from '../../../../local/path';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';

const CODES: { readonly [code in LocalErrorCode]?: LocalAgentContextCode } = {
  LOCAL_FILE_CHANGED: 'LOCAL_AGENT_FILE_CONFLICT',
  LOCAL_FILE_EXISTS: 'LOCAL_AGENT_FILE_CONFLICT',
  LOCAL_REQUEST_CONFLICT: 'LOCAL_AGENT_REQUEST_CONFLICT',
  LOCAL_REQUEST_INVALID: 'LOCAL_AGENT_INVALID_INPUT',
  LOCAL_PATH_INVALID: 'LOCAL_AGENT_DIRECTORY_INVALID',
  LOCAL_FILE_NOT_FOUND: 'LOCAL_AGENT_DIRECTORY_INVALID',
  LOCAL_FILE_NOT_DIRECTORY: 'LOCAL_AGENT_DIRECTORY_INVALID',
  LOCAL_SYMLINK_LOOP: 'LOCAL_AGENT_DIRECTORY_INVALID',
  LOCAL_FILE_UNSUPPORTED: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  LOCAL_TEXT_ENCODING_UNSUPPORTED: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  LOCAL_TEXT_CHARACTER_MISSING: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  LOCAL_TRASH_UNAVAILABLE: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  LOCAL_TEXT_TOO_LARGE: 'LOCAL_AGENT_LIMIT_EXCEEDED',
  LOCAL_RESOURCE_LIMIT: 'LOCAL_AGENT_LIMIT_EXCEEDED',
  LOCAL_FILE_NO_SPACE: 'LOCAL_AGENT_LIMIT_EXCEEDED',
  LOCAL_FILE_READ_ONLY: 'LOCAL_AGENT_PERMISSION_DENIED',
  LOCAL_FILE_PERMISSION_DENIED: 'LOCAL_AGENT_PERMISSION_DENIED',
  LOCAL_OPERATION_CANCELED: 'LOCAL_AGENT_CANCELLED',
  LOCAL_OPERATION_TIMEOUT: 'LOCAL_AGENT_TIMED_OUT',
  LOCAL_OPERATION_OUTCOME_UNKNOWN: 'LOCAL_AGENT_RESULT_UNKNOWN',
};

/** What the agent is told of any failure around a file: never a path, nor the system's own words. */
export function nativeFileErrorCode(error: unknown): LocalAgentContextCode {
  const code = localAgentContextErrorCode(error);
  if (code !== 'LOCAL_AGENT_INTERNAL_ERROR') return code;
  return CODES[localFileErrorCode(error)] ?? code;
}

export const asContextError = (error: unknown): LocalAgentContextError =>
  error instanceof LocalAgentContextError ? error : new LocalAgentContextError(nativeFileErrorCode(error));
