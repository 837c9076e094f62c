/**
 * How every part of the program that touches local files accepts a path or a name, compares two
 * paths and reports a failure. The rules are lexical: nothing is expanded and no disk is read, so a
 * caller that needs the real location resolves it and passes the result through them again.
 */

import { posix, win32 } from 'node:path';
import { holdsBytes } from '../common/byte_names';
import type { LocalErrorCode } from '../types/local_error_code';
import { LocalError, localProfileErrorCode } from './local_error';

/** The longest path that Windows can name, in UTF-16 code units. */
const MAX_PATH_UNITS = 32_767;
/** Longest name that file systems take: in characters on Windows, in bytes elsewhere. */
const MAX_NAME_LENGTH = 255;

const DRIVE_ROOT = /^[a-z]:\\/i;
const SHARE_ROOT = /^\\\\([^\\ .][^\\]*)\\([^\\ .][^\\]*)/;
/** The beginning of a long path, on a share or on a drive. */
const LONG_PATH_PREFIX = /^\\\\\?\\(?:(unc\\)|(?=[a-z]:\\))/i;
/**
 * Characters that no path may hold. This also keeps out device names, whose prefixes hold "?" or begin a
 * server name with a dot.
 */
const WINDOWS_FORBIDDEN = /[<>"|?*]/;
const WINDOWS_RESERVED = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i;
const ENDS_WITH_SPACE_OR_DOT = /[ .]$/;

/** Some disk or other refuses a name that holds one of these, ends with one, or is this long. */
const ODD_NAME = /[\p{Cc}"*:<>?\\|]|[ .]$/u;
const LONG_NAME_BYTES = 140;

/** The one spelling of an absolute path; it is its own normal form. */
export function normalizeLocalFilePath(value: unknown, platform: string): string {
  if (typeof value !== 'string' || value.includes('\0') || value.length > MAX_PATH_UNITS) throw invalidPath();
  if (platform === 'win32') return normalizeWindowsPath(value);
  if (!value.startsWith('/')) throw invalidPath();
  const path = posix.normalize(value);
  return path.length > 1 && path.endsWith('/') ? path.slice(0, -1) : path;
}

/** The key of a normalized path. Equal keys mean the same path. */
export function localFilePathKey(value: string, platform: string): string {
  return platform === 'win32' ? value.toLowerCase() : value;
}

/** The name exactly as given, when the platform's file systems can hold it. */
export function requireLocalFileName(value: unknown, platform: string): string {
  if (typeof value !== 'string' || value.trim() === '' || value === '.' || value === '..')
    throw invalidName();
  if (hasControlCharacter(value) || value.includes('\x7f') || value.includes('/')) throw invalidName();
  if (platform === 'win32') {
    const refused = /[\\:]/.test(value) || WINDOWS_FORBIDDEN.test(value) || !isWindowsSegment(value);
    if (refused || value.length > MAX_NAME_LENGTH) throw invalidName();
  } else if (Buffer.byteLength(value) > MAX_NAME_LENGTH) {
    throw invalidName();
  }
  return value;
}

/** Whether a memory stick, say, may refuse a name that this machine's own disk takes. */
export const isOddName = (name: string): boolean =>
  ODD_NAME.test(name) || holdsBytes(name) || Buffer.byteLength(name) > LONG_NAME_BYTES;

/**
 * Whether a file can have this name. It can be one that a person could not type, for example with a line
 * break.
 */
export function isLocalName(name: string, platform: string): boolean {
  if (platform !== 'win32') return Buffer.byteLength(name) <= MAX_NAME_LENGTH;
  try {
    requireLocalFileName(name, platform);
    return true;
  } catch {
    return false;
  }
}

/** Whether the candidate is the root or lies below it. An invalid path fails instead of answering no. */
export function isLocalFilePathWithin(root: unknown, candidate: unknown, platform: string): boolean {
  const parent = localFilePathKey(normalizeLocalFilePath(root, platform), platform);
  const path = localFilePathKey(normalizeLocalFilePath(candidate, platform), platform);
  const separator = platform === 'win32' ? '\\' : '/';
  return path === parent || path.startsWith(parent.endsWith(separator) ? parent : parent + separator);
}

const CODE_OF_SYSTEM_ERROR = new Map<unknown, LocalErrorCode>([
  ['ENOENT', 'LOCAL_FILE_NOT_FOUND'],
  ['EEXIST', 'LOCAL_FILE_EXISTS'],
  ['ENOTEMPTY', 'LOCAL_FILE_EXISTS'],
  ['EROFS', 'LOCAL_FILE_READ_ONLY'],
  ['ENOTDIR', 'LOCAL_FILE_NOT_DIRECTORY'],
  ['EACCES', 'LOCAL_FILE_PERMISSION_DENIED'],
  ['EPERM', 'LOCAL_FILE_PERMISSION_DENIED'],
  ['ELOOP', 'LOCAL_SYMLINK_LOOP'],
  ['EINVAL', 'LOCAL_PATH_INVALID'],
  ['ENAMETOOLONG', 'LOCAL_PATH_INVALID'],
  ['ETIMEDOUT', 'LOCAL_OPERATION_TIMEOUT'],
]);

/** What a local file operation reports of any failure. */
export function localFileErrorCode(error: unknown): LocalErrorCode {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return CODE_OF_SYSTEM_ERROR.get(code) ?? localProfileErrorCode(error);
}

function normalizeWindowsPath(value: string): string {
  // Only one prefix is taken off, so that what is left must be a plain path.
  const plain = value
    .replaceAll('/', '\\')
    .replace(LONG_PATH_PREFIX, (_, share?: string) => (share ? '\\\\' : ''));
  const share = SHARE_ROOT.exec(plain);
  if (!share && !DRIVE_ROOT.test(plain)) throw invalidPath();
  // A colon past the drive's own names a stream of a file, not a file.
  if (WINDOWS_FORBIDDEN.test(plain) || hasControlCharacter(plain) || plain.includes(':', 2))
    throw invalidPath();

  const path = win32.normalize(plain);
  const { root } = win32.parse(path);
  const segments = path.slice(root.length).split('\\').filter(Boolean);
  if (share?.slice(1).some((name) => ENDS_WITH_SPACE_OR_DOT.test(name))) throw invalidPath();
  if (!segments.every(isWindowsSegment)) throw invalidPath();
  return root + segments.join('\\');
}

/** Windows drops trailing dots and spaces, and takes some names for devices in every folder. */
function isWindowsSegment(name: string): boolean {
  return !ENDS_WITH_SPACE_OR_DOT.test(name) && !WINDOWS_RESERVED.test(name);
}

function hasControlCharacter(text: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
  return /[\0-\x1f]/.test(text);
}

const invalidPath = () => new LocalError('LOCAL_PATH_INVALID');
const invalidName = () => new LocalError('LOCAL_NAME_INVALID');
