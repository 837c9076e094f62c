/**
 * Changes to exactly the node that somebody has looked at. Nothing is replaced, no link is followed, and
 * a change that the system refuses is never tried in a weaker way.
 */
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import type { LocalPlatform } from '../../types/local_profile';
import { LocalFileError } from '../local/path';
import { nativeHelper } from '../process/native_helper';
import {
  requireOwnPlatform,
  type SystemCodes,
  systemCode,
  throughDescriptor,
  withSystemCodes,
} from './native_calls';
import { ATTRIBUTE } from './windows_attributes';

const CODES: SystemCodes = {
  EEXIST: 'LOCAL_FILE_EXISTS',
  ENOTEMPTY: 'LOCAL_FILE_EXISTS',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
  EROFS: 'LOCAL_FILE_READ_ONLY',
  ENOENT: 'LOCAL_FILE_NOT_FOUND',
};

/** Whether nodes can get new names on this machine; a file system may still refuse. */
export async function supportsLocalFileRename(platform: LocalPlatform): Promise<boolean> {
  return platform === process.platform && (await nativeHelper.isAvailable());
}

/** Within the node's own folder. A name that is taken stays as it is: `LOCAL_FILE_EXISTS`. */
export async function renameLocalFileNoReplace(
  source: string,
  target: string,
  platform: LocalPlatform,
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  requireOwnPlatform(platform);
  const path = throughDescriptor(source, expected.parentDescriptor);
  await withSystemCodes(CODES, nativeHelper.change('rename', { path, target, expected }, { signal }));
}

export interface LocalWindowsFlags {
  readOnly: boolean;
  hidden: boolean;
}

/** Of the node itself, when it is a link. */
export async function readLocalFileWindowsMutationAttributes(
  path: string,
  signal: AbortSignal,
): Promise<LocalWindowsFlags> {
  const [attributes] = await nativeHelper.read('windowsAttributes', [path], { signal });
  if (typeof attributes !== 'number') throw new LocalFileError(systemCode(CODES, attributes));
  return { readOnly: (attributes & ATTRIBUTE.readOnly) !== 0, hidden: (attributes & ATTRIBUTE.hidden) !== 0 };
}

/** Sets both flags, of a node that is no link. */
export async function writeLocalFileWindowsAttributes(
  path: string,
  { readOnly, hidden }: LocalWindowsFlags,
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  const request = { path, expected, attributes: { readOnly, hidden } };
  await withSystemCodes(CODES, nativeHelper.change('setAttributes', request, { signal }));
}

/** Of a node that is no link, with all twelve permission bits. Linux needs no helper for it. */
export async function writeLocalFileMode(
  path: string,
  mode: number,
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  const request = { path, expected, attributes: { mode } };
  await withSystemCodes(CODES, nativeHelper.change('setAttributes', request, { signal }));
}

/** For good, with all that is in it, or nothing of it when something in it can't go. */
export async function removeLocalTarget(
  target: string,
  expected: LocalFileNativeIdentity,
  signal: AbortSignal,
  onNews = () => {},
): Promise<void> {
  const path = throughDescriptor(target, expected.parentDescriptor);
  // Cut off in the middle it would leave a half.
  const call = { signal, onNews: () => onNews(), onCancel: 'ask' } as const;
  await withSystemCodes(CODES, nativeHelper.change('remove', { path, expected }, call));
}
