/** Calls that Node doesn't offer. A failed one throws as Node's own would: with the error's name as its code. */
import { getSystemErrorName } from 'node:util';
import koffi from 'koffi';
import { systemPath } from '../../common/byte_names';

const isLinux = process.platform === 'linux';
const library = koffi.load(null);

const fchdir = library.func('int fchdir(int folder)');
// Untested on macOS.
const renameWithFlags = library.func(
  `int ${isLinux ? 'renameat2' : 'renameatx_np'}(int from, const char *name, int to, const char *newName, unsigned int flags)`,
);
const syncfs = isLinux ? library.func('int syncfs(int folder)') : undefined;
const futimens = library.func('int futimens(int file, const uint8_t *times)');
const utimensat = library.func(
  'int utimensat(int folder, const char *name, const uint8_t *times, int flags)',
);
const renameat = library.func('int renameat(int from, const char *name, int to, const char *newName)');
const faccessat = library.func('int faccessat(int folder, const char *name, int rights, int flags)');
const linkat = library.func('int linkat(int from, const char *path, int to, const char *name, int flags)');

const NO_REPLACE = isLinux ? 1 : 4;
const SWAP = 2;
/** Linux's AT_FDCWD and AT_SYMLINK_FOLLOW. */
const FROM_HERE = -100;
const FOLLOW_LINK = 0x400;
/** AT_SYMLINK_NOFOLLOW. */
const NOT_FOLLOW_LINK = isLinux ? 0x100 : 0x20;
/** AT_EACCESS: the rights of the user as whom the process acts, not of the one who has started it. */
const AS_ACTING = isLinux ? 0x200 : 0x10;

/** Makes everything durable that was written to a folder's disk. Only Linux can do that. */
export function syncDiskOf(folder: number): void {
  if (syncfs) check(syncfs(folder));
}

/** Makes this the working folder. Bare names then lead into it, whatever has become of its path. */
export function standIn(folder: number): void {
  check(fchdir(folder));
}

export function renameNoReplace(from: number, name: string, to: number, newName: string): void {
  check(renameWithFlags(from, ended(name), to, ended(newName), NO_REPLACE));
}

/** Renames a node. Whatever had the new name is gone then. */
export function renameOver(from: number, name: string, to: number, newName: string): void {
  check(renameat(from, ended(name), to, ended(newName)));
}

/** Gives a file a second name. Refuses a name that is taken. */
export function linkNames(from: number, name: string, to: number, newName: string): void {
  check(linkat(from, ended(name), to, ended(newName), 0));
}

/** Gives an open file a name. Refuses a name that is taken. `path` is that of the file's descriptor. */
export function nameOpenFile(path: string, to: number, name: string): void {
  check(linkat(FROM_HERE, path, to, ended(name), FOLLOW_LINK));
}

/** Swaps two names. Both have a node at every moment. */
export function swapNames(from: number, name: string, to: number, other: string): void {
  check(renameWithFlags(from, ended(name), to, ended(other), SWAP));
}

/** Sets the times of a file to the nanosecond, which Node's own call doesn't keep. */
export function setTimes(file: number, accessedNs: bigint, modifiedNs: bigint): void {
  check(futimens(file, timesOf(accessedNs, modifiedNs)));
}

/** Sets the times of a name in a folder. For a link, they are its own and not those of its target. */
export function setTimesOf(folder: number, name: string, accessedNs: bigint, modifiedNs: bigint): void {
  check(utimensat(folder, ended(name), timesOf(accessedNs, modifiedNs), NOT_FOLLOW_LINK));
}

const SECOND_NS = 1_000_000_000n;

/** Each time as its second, and the nanoseconds after that. This holds for times before 1970, too. */
const timesOf = (...times: bigint[]) =>
  new BigInt64Array(
    times.flatMap((time) => {
      const rest = ((time % SECOND_NS) + SECOND_NS) % SECOND_NS;
      return [(time - rest) / SECOND_NS, rest];
    }),
  );

/**
 * Whether this user has the rights. Fails for a node that nobody may change, such as a file that is marked
 * so.
 */
export function isAllowed(folder: number, name: string, rights: number): boolean {
  try {
    check(faccessat(folder, ended(name), rights, AS_ACTING));
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === 'EACCES') return false;
    throw error;
  }
}

/** The library ends only texts by itself with the zero that C wants. */
function ended(name: string): string | Buffer {
  const path = systemPath(name);
  return typeof path === 'string' ? path : Buffer.concat([path, Buffer.alloc(1)]);
}

export function check(result: number): number {
  if (result >= 0) return result;
  const code = getSystemErrorName(-koffi.errno());
  throw Object.assign(new Error(code), { code });
}
