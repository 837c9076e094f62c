import { realpathSync } from 'node:fs';
import { requireHandle } from '../../../common/common';

/** In one spelling for all systems. Whatever differs only in capitals is taken for the same: that closes too much at most. */
export function pathKey(path: string): string {
  const key = path
    .replaceAll('\\', '/')
    .toLowerCase()
    .replace(/^\/system\/volumes\/data(?=\/)/, '');
  return key.length > 1 ? key.replace(/\/+$/, '') : key;
}

export const isWithin = (path: string, folder: string): boolean =>
  path === folder || folder === '/' || path.startsWith(`${folder}/`);

/** This program's data, with what opens everything else, and its own files, by their keys. */
export function ownFolders(): string[] {
  const { userData, appPath } = requireHandle('shell').facts;
  const folders = [userData, appPath].filter(Boolean).flatMap((folder) => [folder, realPathOf(folder)]);
  const keys = folders.map(pathKey);
  // As a distribution within Windows sees them.
  const inGuests = keys.filter((key) => /^[a-z]:\//.test(key)).map((key) => `/mnt/${key[0]}${key.slice(2)}`);
  return [...new Set([...keys, ...inGuests])];
}

/** A host can lead back to this machine, so the same paths are closed everywhere. */
export const isOwnPath = (path: string, folders = ownFolders()): boolean =>
  folders.some((folder) => isWithin(pathKey(path), folder));

function realPathOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    // Nothing else leads there.
    return folder;
  }
}
