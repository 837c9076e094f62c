import { posix, win32 } from 'node:path';
import { localFilePathKey, normalizeLocalFilePath } from '../../local/path';
import { areApart, isAmongOrIn } from '../../local/path_sets';
import { LocalTransferError } from '../../local/transfer_error';
import type { LocalPlatform } from '../../types/local_profile';
import { ensure, LOCAL_TRANSFER_ITEM_LIMIT } from './records';

/**
 * Checks the paths that are to be copied: they must be absolute and no root of a disk, and repeated ones are
 * dropped. No disk is read.
 */
export function parseLocalTransferSourcePaths(input: unknown, platform: LocalPlatform): string[] {
  ensure(Array.isArray(input));
  assertCount(input);
  const paths = input.map((path) => normalizeLocalFilePath(path, platform));
  ensure(!paths.some((path) => isRoot(path, platform)));
  ensure(new Set(paths.map((path) => localFilePathKey(path, platform))).size === paths.length);
  return paths;
}

/** Gives the paths in their normal form. Throws if anything would be copied into itself, or twice. */
export function validateLocalTransferLocalPaths(
  sources: readonly unknown[],
  target: unknown,
  platform: LocalPlatform,
): { sourcePaths: string[]; targetPath: string } {
  assertCount(sources);
  const sourcePaths = sources.map((path) => normalizeLocalFilePath(path, platform));
  const targetPath = normalizeLocalFilePath(target, platform);
  if (sourcePaths.some((path) => isRoot(path, platform)) || isAmongOrIn(targetPath, sourcePaths, platform))
    throw new LocalTransferError('LOCAL_PATH_INVALID');
  ensure(areApart(sourcePaths, platform));
  return { sourcePaths, targetPath };
}

function assertCount({ length }: readonly unknown[]): void {
  ensure(length > 0);
  if (length > LOCAL_TRANSFER_ITEM_LIMIT) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
}

function isRoot(path: string, platform: LocalPlatform): boolean {
  const { dirname } = platform === 'win32' ? win32 : posix;
  return dirname(path) === path;
}
