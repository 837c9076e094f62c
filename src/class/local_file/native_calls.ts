/** Shared by all calls of this folder to the native helper. */

import { basename } from 'node:path';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { LocalPlatform } from '../../types/local_profile';

/** For each system error that a call can meet, the error code that the page gets. */
export type SystemCodes = { readonly [systemError: string]: LocalErrorCode };

/**
 * Replaces system errors of the call by their error codes. An error that isn't listed means that the system
 * can't do it.
 */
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
 * On Linux, a path through a folder that this process holds open. The helper then reaches the same folder,
 * even if another one stands at its path now.
 */
export function throughDescriptor(path: string, descriptor: number | undefined): string {
  if (descriptor === undefined || process.platform !== 'linux') return path;
  return `/proc/${process.pid}/fd/${descriptor}/${basename(path)}`;
}

/** Paths can be checked by the rules of any platform, but files can only be changed on this machine's own. */
export function requireOwnPlatform(platform: LocalPlatform): void {
  if (platform !== process.platform) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
}
