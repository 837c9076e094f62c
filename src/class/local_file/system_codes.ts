import type { LocalErrorCode } from '../../types/local_error_code';
import { LocalFileError } from '../local/path';

/**
 * Gives a system's error the code that it has for this piece of work; one that isn't listed says that
 * the system can't do it. Our own errors, and our own mistakes, pass.
 */
export async function withSystemCodes<T>(
  codes: { [systemError: string]: LocalErrorCode },
  work: Promise<T>,
): Promise<T> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof LocalFileError || !(error instanceof Error && 'code' in error)) throw error;
    throw new LocalFileError(codes[String(error.code)] ?? 'LOCAL_FILE_UNSUPPORTED');
  }
}
