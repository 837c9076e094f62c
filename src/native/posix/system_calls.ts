/** Calls that Node doesn't offer. A failed one throws as Node's own would: with the error's name as its code. */
import { getSystemErrorName } from 'node:util';
import koffi from 'koffi';
import { systemPath } from '../../common/byte_names';

const isLinux = process.platform === 'linux';
const library = koffi.load(null);

const fchdir = library.func('int fchdir(int folder)');
// Never run on macOS.
const renameWithFlags = library.func(
  `int ${isLinux ? 'renameat2' : 'renameatx_np'}(int from, const char *name, int to, const char *newName, unsigned int flags)`,
);
const renameat = library.func('int renameat(int from, const char *name, int to, const char *newName)');
const faccessat = library.func('int faccessat(int folder, const char *name, int rights, int flags)');
const linkat = library.func('int linkat(int from, const char *path, int to, const char *name, int flags)');

const NO_REPLACE = isLinux ? 1 : 4;
const SWAP = 2;
/** Linux's AT_FDCWD and AT_SYMLINK_FOLLOW. */
const FROM_HERE = -100;
const FOLLOW_LINK = 0x400;
/** AT_EACCESS: as whom the process acts, not who has started it. */
const AS_ACTING = isLinux ? 0x200 : 0x10;

/** Bare names then lead into this folder, whatever has become of its path. */
export function standIn(folder: number): void {
  check(fchdir(folder));
}

export function renameNoReplace(from: number, name: string, to: number, newName: string): void {
  check(renameWithFlags(from, ended(name), to, ended(newName), NO_REPLACE));
}

/** Takes the name from whatever has it. */
export function renameOver(from: number, name: string, to: number, newName: string): void {
  check(renameat(from, ended(name), to, ended(newName)));
}

/** Refuses a name that is taken. The path is that of the file's descriptor. */
export function nameOpenFile(path: string, to: number, name: string): void {
  check(linkat(FROM_HERE, path, to, ended(name), FOLLOW_LINK));
}

/** Both names hold a node at every moment. */
export function swapNames(folder: number, name: string, other: string): void {
  check(renameWithFlags(folder, ended(name), folder, ended(other), SWAP));
}

/** Whether this user has the rights. Fails for what nobody may change, such as a file that is marked so. */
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
