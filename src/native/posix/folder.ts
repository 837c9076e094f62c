import {
  type BigIntStats,
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  linkSync,
  lstatSync,
  openSync,
  unlinkSync,
} from 'node:fs';
import { renameNoReplace, standIn, swapNames } from './system_calls';

/** Linux's O_PATH, which Node doesn't name: it asks for no right to read the folder. */
const PATH_ONLY = process.platform === 'linux' ? 0x200000 : 0;

/** What a folder is opened for: to act on names in it, or also to list it and to make it durable. */
export type FolderUse = 'names' | 'reading';
const FLAGS = { names: PATH_ONLY | constants.O_DIRECTORY, reading: constants.O_DIRECTORY };

const isUnsupported = (error: unknown) =>
  ['EINVAL', 'ENOSYS', 'ENOTSUP'].includes((error as { code?: string }).code ?? '');

/** Called with every folder on the way, the root first. */
export type OnFolder = (path: string, folder: HeldFolder) => void;

/**
 * A folder that is held open: what is done in it by a bare name happens in this folder, also when it
 * has been moved, or when another one stands at its path.
 */
export class HeldFolder {
  private constructor(readonly descriptor: number) {}

  /** Follows links on the way, so that the caller must compare what it got. */
  static at(path: string, use: FolderUse = 'names'): HeldFolder {
    return new HeldFolder(openSync(path, FLAGS[use]));
  }

  /** Goes from the root, name by name, through no link. */
  static reach(path: string, use: FolderUse = 'names', onFolder?: OnFolder): HeldFolder {
    let folder = HeldFolder.at('/', use);
    let walked = '/';
    try {
      onFolder?.(walked, folder);
      for (const name of path.split('/').filter(Boolean)) {
        const next = new HeldFolder(folder.open(name, FLAGS[use]));
        folder.close();
        folder = next;
        walked = walked === '/' ? `/${name}` : `${walked}/${name}`;
        onFolder?.(walked, folder);
      }
      return folder;
    } catch (error) {
      folder.close();
      throw error;
    }
  }

  get info(): BigIntStats {
    return fstatSync(this.descriptor, { bigint: true });
  }

  /** Of the node itself, when it is a link. */
  lstat(name: string): BigIntStats {
    this.#enter();
    return lstatSync(name, { bigint: true });
  }

  /** Refuses a link, and doesn't wait for a pipe's other end. */
  open(name: string, flags: number = constants.O_RDONLY, mode?: number): number {
    this.#enter();
    return openSync(name, flags | constants.O_NOFOLLOW | constants.O_NONBLOCK, mode);
  }

  /** Refuses a name that is taken. */
  rename(name: string, newName: string, to: HeldFolder = this): void {
    renameNoReplace(this.descriptor, name, to.descriptor, newName);
  }

  /** False where the file system knows no rename that refuses a taken name; nothing has then happened. */
  renamed(name: string, newName: string): boolean {
    try {
      this.rename(name, newName);
      return true;
    } catch (error) {
      if (isUnsupported(error)) return false;
      throw error;
    }
  }

  /** Both names hold a node at every moment. */
  swap(name: string, other: string): void {
    swapNames(this.descriptor, name, other);
  }

  /** Refuses a name that is taken. */
  link(name: string, newName: string): void {
    this.#enter();
    linkSync(name, newName);
  }

  unlink(name: string): void {
    this.#enter();
    unlinkSync(name);
  }

  /** Makes its names durable; it must be open for reading. */
  sync(): void {
    fsyncSync(this.descriptor);
  }

  close(): void {
    closeSync(this.descriptor);
  }

  /** The whole process stands in one folder, so that nothing here may wait. */
  #enter(): void {
    standIn(this.descriptor);
  }
}
