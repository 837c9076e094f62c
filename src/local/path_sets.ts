/** How paths of this machine lie to each other. No disk is read. */
import { posix, win32 } from 'node:path';
import type { LocalPlatform } from '../types/local_profile';
import { localFilePathKey } from './path';

/** Whether no path is the same as another one, or lies in it. Takes paths in their normal form. */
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
  const { dirname } = platform === 'win32' ? win32 : posix;
  const keys: string[] = [];
  let folder = localFilePathKey(path, platform);
  while (dirname(folder) !== folder) {
    folder = dirname(folder);
    keys.push(folder);
  }
  return keys;
}
