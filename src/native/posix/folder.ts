import {
  type BigIntStats,
  constants,
  lchownSync,
  lstatSync,
  openSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs';
import { posix } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { type FolderUse, type HeldFolder, isSupported } from '../held_folder';
import { changed, isIdentity } from '../identity';
import { type Names, openNames } from '../names';
import { unlessRefused } from '../node_facts';
import type { NodeIdentity, WorkingRoot } from '../operations';
import { PosixNode } from './node';
import {
  isAllowed,
  linkNames,
  nameOpenFile,
  renameNoReplace,
  renameOver,
  setTimesOf,
  standIn,
  swapNames,
  syncDiskOf,
} from './system_calls';

const isLinux = process.platform === 'linux';
/** Linux's O_PATH, which Node doesn't name: it asks for no right to read the folder. */
const PATH_ONLY = isLinux ? 0x200000 : 0;

const FLAGS = { names: PATH_ONLY | constants.O_DIRECTORY, reading: constants.O_DIRECTORY };

/** Errors that come when a folder is opened and a link or a file has taken its place. */
const LINK_OR_FILE = ['ENOTDIR', 'ELOOP'];

/**
 * A folder that is held by its descriptor. The process makes it its working folder to reach the names in it.
 */
export class PosixFolder extends PosixNode implements HeldFolder {
  /** Opens a folder. Links on the way are followed, so the caller must compare what it got. */
  static at(path: string, use: FolderUse = 'names'): PosixFolder {
    return new PosixFolder(openSync(systemPath(path), FLAGS[use]));
  }

  /** Holds a folder. Goes there from the root of the file system, name by name, through no link. */
  static reach(path: string, use?: FolderUse): PosixFolder {
    return PosixFolder.#walk(path, use, () => undefined);
  }

  /** Like `reach`, but the folder that somebody may work in must still be on the way, and be the same one. */
  static within(root: WorkingRoot, path: string, use?: FolderUse): PosixFolder {
    let isWithin = false;
    const folder = PosixFolder.#walk(path, use, (walked, info) => {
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
  ): PosixFolder {
    const names = path.split('/').filter(Boolean);
    // The folders on the way need not be readable.
    let folder = PosixFolder.at('/', names.length > 0 ? 'names' : use);
    let walked = '/';
    try {
      onFolder(walked, folder.info);
      for (const [index, name] of names.entries()) {
        const flags = FLAGS[index === names.length - 1 ? use : 'names'];
        const next = new PosixFolder(folder.#descriptorOf(name, flags));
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

  readonly syncDisk = isLinux ? () => syncDiskOf(this.descriptor) : undefined;

  /** The names in the folder, one after the other. This needs the right to read the folder. */
  names(): Names {
    return openNames(this.pathTo('.'));
  }

  pathTo(name: string): string | Buffer {
    this.enter();
    return systemPath(name);
  }

  isIdentity(identity: NodeIdentity): boolean {
    return isIdentity(this.info, identity);
  }

  lstat(name: string): BigIntStats {
    return lstatSync(this.pathTo(name), { bigint: true });
  }

  has(name: string): boolean {
    return lstatSync(this.pathTo(name), { throwIfNoEntry: false }) !== undefined;
  }

  mayChange(name: string): boolean {
    return isAllowed(this.descriptor, name, constants.W_OK | constants.X_OK);
  }

  /** Opens a file for reading, without waiting for a pipe's other end. */
  open(name: string): PosixNode {
    return new PosixNode(this.#descriptorOf(name, constants.O_RDONLY | constants.O_NONBLOCK));
  }

  /** Opens a node without any right to it, which only Linux can do. */
  hold(name: string): PosixNode {
    return new PosixNode(this.#descriptorOf(name, PATH_ONLY));
  }

  openToWrite(name: string): PosixNode {
    return new PosixNode(this.#descriptorOf(name, constants.O_RDWR | constants.O_NONBLOCK));
  }

  create(name: string): PosixNode {
    const flags = constants.O_RDWR | constants.O_CREAT | constants.O_EXCL;
    return new PosixNode(this.#descriptorOf(name, flags));
  }

  rename(name: string, newName: string, to: HeldFolder = this): void {
    const target = asPosix(to);
    if (isSupported(() => renameNoReplace(this.descriptor, name, target.descriptor, newName))) return;
    // Network folders can't refuse a taken name by themselves. A look right before the rename is all that can
    // be had there.
    if (target.has(newName)) throw Object.assign(new Error('EEXIST'), { code: 'EEXIST' });
    renameOver(this.descriptor, name, target.descriptor, newName);
  }

  renameOver(name: string, newName: string, to: HeldFolder = this): void {
    renameOver(this.descriptor, name, asPosix(to).descriptor, newName);
  }

  link(name: string, newName: string, to: HeldFolder = this): void {
    linkNames(this.descriptor, name, asPosix(to).descriptor, newName);
  }

  swap(name: string, other: string, to: HeldFolder = this): void {
    swapNames(this.descriptor, name, asPosix(to).descriptor, other);
  }

  /** Gives a name to an open file that has none yet. `path` is that of its descriptor. */
  nameFile(path: string, name: string): void {
    nameOpenFile(path, this.descriptor, name);
  }

  unlink(name: string): void {
    unlinkSync(this.pathTo(name));
  }

  keepLinkFacts(name: string, { uid, gid, atimeNs, mtimeNs }: BigIntStats): void {
    if (!this.#canChangeLinks(name)) return;
    unlessRefused(() => lchownSync(this.pathTo(name), Number(uid), Number(gid)));
    unlessRefused(() => setTimesOf(this.descriptor, name, atimeNs, mtimeNs));
  }

  /**
   * On some network folders, these calls change the file that a link leads to instead, whoever owns it. A
   * link that leads to itself shows whether this is one, and harms nobody.
   */
  #canChangeLinks(name: string): boolean {
    const probe = `${name}-itself`;
    symlinkSync(probe, this.pathTo(probe));
    try {
      setTimesOf(this.descriptor, probe, 0n, 0n);
      return true;
    } catch {
      return false;
    } finally {
      this.unlink(probe);
    }
  }

  #descriptorOf(name: string, flags: number): number {
    return openSync(this.pathTo(name), flags | constants.O_NOFOLLOW, 0o600);
  }

  /** Makes this the working folder. The whole process has only one, so nothing here may wait. */
  enter(): void {
    standIn(this.descriptor);
  }
}

function asPosix(folder: HeldFolder): PosixFolder {
  if (!(folder instanceof PosixFolder)) throw new TypeError('A folder of another kind.');
  return folder;
}

const codeOf = (error: unknown) => (error as { code?: string }).code ?? '';
