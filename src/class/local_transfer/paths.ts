import { posix, win32 } from 'node:path';
import type { LocalPlatform } from '../../types/local_profile';
import { localFilePathKey, normalizeLocalFilePath } from '../local/path';
import { ensure, LOCAL_TRANSFER_ITEM_LIMIT } from './records';
import { LocalTransferError } from './transfer_error';

/** What somebody wants to copy: absolute paths, each once, and no whole disk. No disk is read. */
export function parseLocalTransferSourcePaths(input: unknown, platform: LocalPlatform): string[] {
  ensure(Array.isArray(input));
  assertCount(input);
  const paths = input.map((path) => normalizeLocalFilePath(path, platform));
  ensure(!paths.some((path) => isRoot(path, platform)));
  ensure(new Set(paths.map((path) => localFilePathKey(path, platform))).size === paths.length);
  return paths;
}

/** In their normal form, when nothing would be copied into itself, or twice. */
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

/** None of them is another one, or lies in one. Takes normal forms. */
export function areApart(paths: readonly string[], platform: LocalPlatform): boolean {
  const keys = new Set(paths.map((path) => localFilePathKey(path, platform)));
  return (
    keys.size === paths.length &&
    !paths.some((path) => foldersAround(path, platform).some((key) => keys.has(key)))
  );
}

/** Whether the path is one of the others, or lies in one. */
export function isAmongOrIn(path: string, others: readonly string[], platform: LocalPlatform): boolean {
  const around = new Set([localFilePathKey(path, platform), ...foldersAround(path, platform)]);
  return others.some((other) => around.has(localFilePathKey(other, platform)));
}

function foldersAround(path: string, platform: LocalPlatform): string[] {
  const { dirname } = pathRules(platform);
  const keys: string[] = [];
  let folder = localFilePathKey(path, platform);
  while (dirname(folder) !== folder) {
    folder = dirname(folder);
    keys.push(folder);
  }
  return keys;
}

const pathRules = (platform: LocalPlatform) => (platform === 'win32' ? win32 : posix);
const isRoot = (path: string, platform: LocalPlatform) => pathRules(platform).dirname(path) === path;
