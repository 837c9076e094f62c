/**
 * Changes to exactly the node that somebody has looked at. Nothing is replaced, no link is followed, and
 * a change that the system refuses is never tried in a weaker way.
 */
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import type { LocalPlatform } from '../../types/local_profile';
import { nativeHelper } from '../local/native_helper';
import { requireOwnPlatform, type SystemCodes, throughDescriptor, withSystemCodes } from './native_calls';

const CODES: SystemCodes = {
  EEXIST: 'LOCAL_FILE_EXISTS',
  ENOTEMPTY: 'LOCAL_FILE_EXISTS',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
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
