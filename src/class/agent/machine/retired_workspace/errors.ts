import { CodedError } from '../../../../common/errors';
import { localFileErrorCode } from '../../../../local/path';
import type { LocalErrorCode } from '../../../../types/local_error_code';

export type LocalAgentErrorCode =
  | LocalErrorCode
  | 'LOCAL_AGENT_DISABLED'
  | 'LOCAL_AGENT_WORKSPACE_REQUIRED'
  | 'LOCAL_AGENT_RESOURCE_REVOKED'
  | 'LOCAL_AGENT_STATE_INVALID'
  | 'LOCAL_AGENT_COMMAND_DENIED'
  | 'LOCAL_AGENT_COMMAND_FAILED'
  | 'LOCAL_PATH_OUTSIDE_SCOPE';

/** Carries a code and nothing else: no path and no text of the system may reach a model. */
export class LocalAgentError extends CodedError<LocalAgentErrorCode> {
  override readonly name = 'LocalAgentError';

  constructor(code: LocalAgentErrorCode) {
    super(code, code);
  }
}

export const localAgentErrorCode = (error: unknown): LocalAgentErrorCode =>
  error instanceof LocalAgentError ? error.code : localFileErrorCode(error);

/** Gives one of this folder's codes to any error of a check that is shared with the agent's current tools. */
export function orRefuse<T>(code: LocalAgentErrorCode, check: () => T): T {
  try {
    return check();
  } catch {
    throw new LocalAgentError(code);
  }
}
