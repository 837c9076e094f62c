import { type BigIntStats, lstatSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import { systemPath } from '../../../common/byte_names';
import { requireHandle } from '../../../common/common';

/**
 * A path in one spelling for all systems. Paths that differ only in capitals are taken for the same, which at
 * most closes too much.
 */
export function pathKey(path: string): string {
  const key = path
    .replaceAll('\\', '/')
    .toLowerCase()
    .replace(/^\/system\/volumes\/data(?=\/)/, '');
  return key.length > 1 ? key.replace(/\/+$/, '') : key;
}

export const isWithin = (path: string, folder: string): boolean =>
  path === folder || folder === '/' || path.startsWith(`${folder}/`);

/**
 * Keys of the folders with this program's data, which holds what opens everything else, and with its own
 * files.
 */
export function ownFolders(): string[] {
  const keys = ownPaths().map(pathKey);
  // The same folders as a distribution within Windows sees them.
  const inGuests = keys.filter((key) => /^[a-z]:\//.test(key)).map((key) => `/mnt/${key[0]}${key.slice(2)}`);
  return [...new Set([...keys, ...inGuests])];
}

/** A host can lead back to this machine, so the same paths are closed everywhere. */
export const isOwnPath = (path: string, folders = ownFolders()): boolean =>
  folders.some((folder) => isWithin(pathKey(path), folder));

function ownPaths(): string[] {
  const { userData, appPath } = requireHandle('shell').facts;
  return [userData, appPath].filter(Boolean).flatMap((folder) => [folder, realPathOf(folder)]);
}

type Folder = Pick<BigIntStats, 'dev' | 'ino'>;

/**
 * Gives a function that recognises this program's folders on this machine, whatever they are called: a mount
 * shows one folder in two places.
 */
export function knowOwnFolders(): (folder: Folder) => boolean {
  const keyOf = ({ dev, ino }: Folder) => `${dev}:${ino}`;
  const own = new Set(
    ownPaths()
      .flatMap((path) => find(path) ?? [])
      .map(keyOf),
  );
  return (folder) => own.has(keyOf(folder));
}

/**
 * Whether a real path of this machine leads into one of this program's folders under another name. False
 * under the usual name, for which `isOwnPath` answers.
 */
export function isOwnByAnotherName(path: string): boolean {
  if (isOwnPath(path)) return false;
  const isOwn = knowOwnFolders();
  for (let at = path; ; at = dirname(at)) {
    const found = find(at);
    if (found && isOwn(found)) return true;
    if (at === dirname(at)) return false;
  }
}

const find = (path: string) => lstatSync(systemPath(path), { bigint: true, throwIfNoEntry: false });

export function realPathOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    // A folder that can't be resolved has no other path.
    return folder;
  }
}
