/**
 * What every part that acts on the local machine accepts from the page and from the device's
 * document. A value matches its contract exactly or is refused with one code; nothing unknown is
 * kept, and stored data that fails is never repaired here.
 */

import { posix, win32 } from 'node:path';
import { hasExactKeys } from '../rules/records';
import type { LocalErrorCode } from '../types/local_error_code';
import type { LocalPlatform } from '../types/local_profile';
import { LocalError } from './local_error';

/** A plain record whose own keys are exactly the given ones, in any order. */
export function requireLocalRecord<K extends string>(
  value: unknown,
  fields: readonly K[],
  code: LocalErrorCode,
): Record<K, unknown> {
  if (!hasExactKeys(value, fields)) throw new LocalError(code);
  return value;
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** A UUID in its one spelling. It only names a thing and grants nothing. */
export function requireUuid(value: unknown): string {
  const id = asUuid(value);
  if (id === undefined) throw new LocalError('LOCAL_REQUEST_INVALID');
  return id;
}

/** A UUID in the one spelling in which two can be compared; undefined for any other value. */
export function asUuid(value: unknown): string | undefined {
  return typeof value === 'string' && UUID.test(value) ? value.toLowerCase() : undefined;
}

export function requireLocalPlatform(value: unknown): LocalPlatform {
  if (value === 'win32' || value === 'darwin' || value === 'linux') return value;
  throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
}

export const CONTROL = /\p{Cc}/u;
/** Variables. A shell would put something else in their place, so the path would not mean what it says. */
const EXPANSION = /\$[{a-z_]|%[a-z_]\w*%/i;
export const WINDOWS_ROOT = /^(?:[a-z]:[\\/]|\\\\[^\\/? .][^\\/]*[\\/][^\\/]+)/i;

/** Stricter than the rules for files: what is named here gets run, or something runs in it. */
export function requireLocalAbsolutePath(value: unknown, platform: string): string {
  if (typeof value !== 'string' || CONTROL.test(value) || EXPANSION.test(value)) throw invalidPath();
  if (platform !== 'win32') {
    if (!value.startsWith('/')) throw invalidPath();
    return posix.normalize(value);
  }
  if (!WINDOWS_ROOT.test(value) || /[<>"|?*]/.test(value) || value.includes(':', 2)) throw invalidPath();
  return win32.normalize(value);
}

const MAX_DISTRIBUTION_LENGTH = 256;
/** Characters that turn the direction of text, so that a name could show as another one. */
const BIDIRECTIONAL = /[\u202a-\u202e\u2066-\u2069]/;

export function requireLocalWslDistribution(value: unknown): string {
  if (
    typeof value !== 'string' ||
    value === '' ||
    value !== value.trim() ||
    [...value].length > MAX_DISTRIBUTION_LENGTH ||
    // Such a name would be read as an option of the launcher.
    value.startsWith('-') ||
    /[\\/]/.test(value) ||
    CONTROL.test(value) ||
    BIDIRECTIONAL.test(value)
  ) {
    throw invalidProfile();
  }
  return value;
}

const MAX_LINUX_PATH_BYTES = 4096;

/** Checks the form alone; nobody looks into the distribution. */
export function requireLocalWslDirectory(value: unknown): string {
  if (typeof value !== 'string' || value.startsWith('//') || value.includes('\\')) throw invalidPath();
  if (Buffer.byteLength(value) > MAX_LINUX_PATH_BYTES) throw invalidPath();
  return requireLocalAbsolutePath(value, 'linux');
}

const invalidPath = () => new LocalError('LOCAL_PATH_INVALID');
const invalidProfile = () => new LocalError('LOCAL_PROFILE_INVALID');
