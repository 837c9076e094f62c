import { CodedError } from '../../../../common/errors';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';

export type LocalAgentEnvironmentCode = Extract<
  LocalAgentContextCode,
  | 'LOCAL_AGENT_INVALID_INPUT'
  | 'LOCAL_CALLER_FORBIDDEN'
  | 'LOCAL_AGENT_CALLER_INVALID'
  | 'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE'
  | 'LOCAL_AGENT_ENVIRONMENT_CHANGED'
  | 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE'
  | 'LOCAL_AGENT_LIMIT_EXCEEDED'
  | 'LOCAL_AGENT_TIMED_OUT'
  | 'LOCAL_AGENT_INTERNAL_ERROR'
>;

/** An environment of this machine that can't be found or used. The cause is for the error log alone. */
export class LocalAgentEnvironmentError extends CodedError<LocalAgentEnvironmentCode> {
  override readonly name = 'LocalAgentEnvironmentError';

  constructor(code: LocalAgentEnvironmentCode, options?: ErrorOptions) {
    super(code, code, options);
  }
}

export const unavailable = (cause?: unknown) =>
  new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE', { cause });

/** What the page may be told of any failure to list environments. */
export function localAgentEnvironmentErrorCode(error: unknown): LocalAgentEnvironmentCode {
  if (error instanceof LocalAgentEnvironmentError) return error.code;
  const isForbidden = error instanceof Error && 'code' in error && error.code === 'LOCAL_CALLER_FORBIDDEN';
  return isForbidden ? 'LOCAL_CALLER_FORBIDDEN' : 'LOCAL_AGENT_INTERNAL_ERROR';
}
