/**
 * Changes exactly the file or folder that was looked at. Nothing is replaced, no link is followed, and a
 * change that the system refuses is never tried in a weaker way.
 */
import { basename } from 'node:path';
import { isOddName } from '../../local/path';
import type { AttributesRequest, CreateRequest } from '../../native/operations';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import type { LocalFolder, LocalNode } from '../../types/local_node';
import type { LocalPlatform } from '../../types/local_profile';
import { nativeHelper } from '../process/native_helper';
import { askFolder } from './folder_reader';
import { requireOwnPlatform, type SystemCodes, throughDescriptor, withSystemCodes } from './native_calls';

const CODES: SystemCodes = {
  EEXIST: 'LOCAL_FILE_EXISTS',
  ENOTEMPTY: 'LOCAL_FILE_EXISTS',
  ENOTDIR: 'LOCAL_FILE_NOT_DIRECTORY',
  ELOOP: 'LOCAL_SYMLINK_LOOP',
  ENAMETOOLONG: 'LOCAL_PATH_INVALID',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
  EROFS: 'LOCAL_FILE_READ_ONLY',
  ENOENT: 'LOCAL_FILE_NOT_FOUND',
};

/**
 * Memory sticks report an unclear error for a name that they can't store, so for unusual names it means an
 * invalid name.
 */
const codesFor = (name: string): SystemCodes =>
  isOddName(name) ? { ...CODES, ENOENT: 'LOCAL_NAME_INVALID', EINVAL: 'LOCAL_NAME_INVALID' } : CODES;

/** Whether files can be renamed on this machine; a file system may still refuse. */
export async function supportsLocalFileRename(platform: LocalPlatform): Promise<boolean> {
  return platform === process.platform && (await nativeHelper.isAvailable());
}

/**
 * Renames a file or folder within its own folder. If the new name is taken, fails with `LOCAL_FILE_EXISTS`
 * and changes nothing.
 */
export async function renameLocalFileNoReplace(
  source: string,
  target: string,
  platform: LocalPlatform,
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  requireOwnPlatform(platform);
  const path = throughDescriptor(source, expected.parentDescriptor);
  const renamed = nativeHelper.change('rename', { path, target, expected }, { signal });
  await withSystemCodes(codesFor(basename(target)), renamed);
}

/** Looks at a file, folder or link, or at a folder in which something is to be changed. */
export const lookAtNode = (path: string, signal: AbortSignal): Promise<LocalNode> =>
  withSystemCodes(CODES, askFolder('lookAtNode', path, signal));

export const lookAtFolder = (path: string, signal: AbortSignal): Promise<LocalFolder> =>
  withSystemCodes(CODES, askFolder('lookAtFolder', path, signal));

export async function createLocalNode(request: CreateRequest, signal: AbortSignal): Promise<void> {
  await withSystemCodes(codesFor(request.name), nativeHelper.change('create', request, { signal }));
}

/**
 * Sets the attributes of anything but a link: both flags on Windows, or all twelve permission bits elsewhere.
 */
export async function writeLocalFileAttributes(
  path: string,
  attributes: AttributesRequest['attributes'],
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  const request = { path, expected, attributes };
  await withSystemCodes(CODES, nativeHelper.change('setAttributes', request, { signal }));
}

/**
 * Deletes a file or folder for good, with everything in it. If something in it can't be deleted, all of it
 * stays.
 */
export async function removeLocalTarget(
  target: string,
  expected: LocalFileNativeIdentity,
  signal: AbortSignal,
  onNews = () => {},
): Promise<void> {
  const path = throughDescriptor(target, expected.parentDescriptor);
  // The deletion is asked to stop, and isn't killed, since half of the folder would be left.
  const call = { signal, onNews: () => onNews(), onCancel: 'ask' } as const;
  await withSystemCodes(CODES, nativeHelper.change('remove', { path, expected }, call));
}
