import { CodedError } from '../common/errors';
import type { LocalErrorCode } from '../types/local_error_code';

/**
 * What every part that acts on the local machine fails with. Only the code reaches the page, no path and no text of the
 * system; the cause stays in the main process, for the error log.
 */
export class LocalError extends CodedError<LocalErrorCode> {
  override readonly name = 'LocalError';

  constructor(code: LocalErrorCode, options?: ErrorOptions) {
    super(code, code, options);
  }
}

/** The code that may leave a local domain: no system error is named outside of it. */
export function localProfileErrorCode(error: unknown): LocalErrorCode {
  return error instanceof LocalError ? error.code : 'LOCAL_INTERNAL_ERROR';
}

export const isLate = (error: unknown): boolean =>
  error instanceof LocalError && error.code === 'LOCAL_OPERATION_TIMEOUT';
