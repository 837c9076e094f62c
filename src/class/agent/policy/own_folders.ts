import { type BigIntStats, lstatSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import { systemPath } from '../../../common/byte_names';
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
  const keys = ownPaths().map(pathKey);
  // As a distribution within Windows sees them.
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

/** Gives the way to know them on this machine whatever they are called: a mount shows one folder in two places. */
export function knowOwnFolders(): (folder: Folder) => boolean {
  const keyOf = ({ dev, ino }: Folder) => `${dev}:${ino}`;
  const own = new Set(
    ownPaths()
      .flatMap((path) => find(path) ?? [])
      .map(keyOf),
  );
  return (folder) => own.has(keyOf(folder));
}

/** For a real path of this machine. One that is known by its name has an answer of its own. */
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

function realPathOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    // Nothing else leads there.
    return folder;
  }
}
