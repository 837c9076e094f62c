/** What every call of the helper program by this domain shares. */

import { basename } from 'node:path';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { LocalPlatform } from '../../types/local_profile';

/** The code of this program for each system error that one kind of call can meet. */
export type SystemCodes = { readonly [systemError: string]: LocalErrorCode };

/** Gives the call's failures their codes. One that isn't listed says that the system can't do it. */
export async function withSystemCodes<T>(codes: SystemCodes, call: Promise<T>): Promise<T> {
  try {
    return await call;
  } catch (error) {
    if (error instanceof LocalError || !(error instanceof Error && 'code' in error)) throw error;
    throw new LocalError(systemCode(codes, error.code));
  }
}

function systemCode(codes: SystemCodes, systemError: unknown): LocalErrorCode {
  return codes[String(systemError)] ?? 'LOCAL_FILE_UNSUPPORTED';
}

/**
 * The path by which the helper reaches a name in a folder that this process holds open on Linux: it stays
 * the same folder, whatever stands at its path.
 */
export function throughDescriptor(path: string, descriptor: number | undefined): string {
  if (descriptor === undefined || process.platform !== 'linux') return path;
  return `/proc/${process.pid}/fd/${descriptor}/${basename(path)}`;
}

/** Paths can be judged by any platform's rules; what is done is done on this machine. */
export function requireOwnPlatform(platform: LocalPlatform): void {
  if (platform !== process.platform) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
}
