/**
 * Changes to exactly the node that somebody has looked at. Nothing is replaced, no link is followed, and
 * a change that the system refuses is never tried in a weaker way.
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

/** Memory sticks have no clear word for a name that they can't hold. */
const codesFor = (name: string): SystemCodes =>
  isOddName(name) ? { ...CODES, ENOENT: 'LOCAL_NAME_INVALID', EINVAL: 'LOCAL_NAME_INVALID' } : CODES;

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
  const renamed = nativeHelper.change('rename', { path, target, expected }, { signal });
  await withSystemCodes(codesFor(basename(target)), renamed);
}

/** What is known of a file, folder or link, or of a folder in which something is to change. */
export const lookAtNode = (path: string, signal: AbortSignal): Promise<LocalNode> =>
  withSystemCodes(CODES, askFolder('lookAtNode', path, signal));

export const lookAtFolder = (path: string, signal: AbortSignal): Promise<LocalFolder> =>
  withSystemCodes(CODES, askFolder('lookAtFolder', path, signal));

export async function createLocalNode(request: CreateRequest, signal: AbortSignal): Promise<void> {
  await withSystemCodes(codesFor(request.name), nativeHelper.change('create', request, { signal }));
}

/** Of a node that is no link: both flags of Windows, or all twelve permission bits. */
export async function writeLocalFileAttributes(
  path: string,
  attributes: AttributesRequest['attributes'],
  signal: AbortSignal,
  expected: LocalFileNativeIdentity,
): Promise<void> {
  const request = { path, expected, attributes };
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
