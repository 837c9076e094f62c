import {
  type BigIntStats,
  closeSync,
  constants,
  type Dir,
  fstatSync,
  fsyncSync,
  linkSync,
  lstatSync,
  opendirSync,
  openSync,
  unlinkSync,
} from 'node:fs';
import { posix } from 'node:path';
import type { WorkingRoot } from '../operations';
import { changed, isIdentity } from './identity';
import { renameNoReplace, standIn, swapNames } from './system_calls';

/** Linux's O_PATH, which Node doesn't name: it asks for no right to read the folder. */
const PATH_ONLY = process.platform === 'linux' ? 0x200000 : 0;

/** What a folder is opened for: to act on names in it, or also to list it and to make it durable. */
export type FolderUse = 'names' | 'reading';
const FLAGS = { names: PATH_ONLY | constants.O_DIRECTORY, reading: constants.O_DIRECTORY };

const UNSUPPORTED = ['EINVAL', 'ENOSYS', 'ENOTSUP'];
/** What stands where a folder was, when it is opened as one. */
const LINK_OR_FILE = ['ENOTDIR', 'ELOOP'];

/** Something that is held open until its block ends. */
export class HeldNode {
  constructor(readonly descriptor: number) {}

  get info(): BigIntStats {
    return fstatSync(this.descriptor, { bigint: true });
  }

  /** Makes it durable, a folder with its names; it must not have been opened for names alone. */
  sync(): void {
    fsyncSync(this.descriptor);
  }

  [Symbol.dispose](): void {
    closeSync(this.descriptor);
  }
}

/**
 * What is done in it by a bare name happens in this folder, also when it has been moved, or when another
 * one stands at its path.
 */
export class HeldFolder extends HeldNode {
  /** Follows links on the way, so that the caller must compare what it got. */
  static at(path: string, use: FolderUse = 'names'): HeldFolder {
    return new HeldFolder(openSync(path, FLAGS[use]));
  }

  /** Goes from the root of the file system, name by name, through no link. */
  static reach(path: string, use?: FolderUse): HeldFolder {
    return HeldFolder.#walk(path, use, () => undefined);
  }

  /** As `reach`, where the folder that somebody may work in must still be on the way, and the same one. */
  static within(root: WorkingRoot, path: string, use?: FolderUse): HeldFolder {
    let isWithin = false;
    const folder = HeldFolder.#walk(path, use, (walked, info) => {
      if (walked !== root.path) return;
      if (!isIdentity(info, root)) throw changed();
      isWithin = true;
    });
    if (isWithin) return folder;
    folder[Symbol.dispose]();
    throw changed();
  }

  static #walk(
    path: string,
    use: FolderUse = 'names',
    onFolder: (path: string, info: BigIntStats) => void,
  ): HeldFolder {
    let folder = HeldFolder.at('/', use);
    let walked = '/';
    try {
      onFolder(walked, folder.info);
      for (const name of path.split('/').filter(Boolean)) {
        const next = new HeldFolder(folder.#descriptorOf(name, FLAGS[use]));
        folder[Symbol.dispose]();
        folder = next;
        walked = posix.join(walked, name);
        onFolder(walked, folder.info);
      }
      return folder;
    } catch (error) {
      folder[Symbol.dispose]();
      throw LINK_OR_FILE.includes(codeOf(error)) ? changed() : error;
    }
  }

  /** The names in it, as they come; it needs the right to read the folder. */
  names(): Dir {
    this.enter();
    return opendirSync('.');
  }

  /** Of the node itself, when it is a link. */
  lstat(name: string): BigIntStats {
    this.enter();
    return lstatSync(name, { bigint: true });
  }

  /** For reading. It refuses a link, and doesn't wait for a pipe's other end. */
  open(name: string): HeldNode {
    return new HeldNode(this.#descriptorOf(name, constants.O_RDONLY | constants.O_NONBLOCK));
  }

  /** A new file for writing, for nobody else so far. */
  create(name: string): HeldNode {
    const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL;
    return new HeldNode(this.#descriptorOf(name, flags));
  }

  /** Refuses a name that is taken. Not every file system can do that. */
  rename(name: string, newName: string, to: HeldFolder = this): void {
    renameNoReplace(this.descriptor, name, to.descriptor, newName);
  }

  /** Both names hold a node at every moment. Fewer file systems can do that. */
  swap(name: string, other: string): void {
    swapNames(this.descriptor, name, other);
  }

  /** Refuses a name that is taken. */
  link(name: string, newName: string): void {
    this.enter();
    linkSync(name, newName);
  }

  unlink(name: string): void {
    this.enter();
    unlinkSync(name);
  }

  #descriptorOf(name: string, flags: number): number {
    this.enter();
    return openSync(name, flags | constants.O_NOFOLLOW, 0o600);
  }

  /** The whole process stands in one folder, so that nothing here may wait. */
  enter(): void {
    standIn(this.descriptor);
  }
}

/** False where the file system has no such rename; nothing has then happened. */
export function isSupported(call: () => void): boolean {
  try {
    call();
    return true;
  } catch (error) {
    if (UNSUPPORTED.includes(codeOf(error))) return false;
    throw error;
  }
}

const codeOf = (error: unknown) => (error as { code?: string }).code ?? '';
