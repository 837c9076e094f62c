import { CodedError } from '../../../common/errors';
import { LOCAL_AGENT_CONTEXT_CODES, type LocalAgentContextCode } from '../../../rules/local_agent_codes';

/** Work on this machine that may not, or couldn't, be prepared or carried out. */
export class LocalAgentContextError extends CodedError<LocalAgentContextCode> {
  override readonly name = 'LocalAgentContextError';

  constructor(code: LocalAgentContextCode) {
    super(code, code);
  }
}

export const contextError = (code: LocalAgentContextCode) => new LocalAgentContextError(code);

const KNOWN: ReadonlySet<unknown> = new Set(LOCAL_AGENT_CONTEXT_CODES);

/**
 * The code by which a failure may be told. The failure can be an error, a record with a code, or a code
 * alone.
 */
export function localAgentContextErrorCode(error: unknown): LocalAgentContextCode {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : error;
  if (code === 'LOCAL_CALLER_FORBIDDEN') return 'LOCAL_AGENT_CALLER_INVALID';
  return KNOWN.has(code) ? (code as LocalAgentContextCode) : 'LOCAL_AGENT_INTERNAL_ERROR';
}
