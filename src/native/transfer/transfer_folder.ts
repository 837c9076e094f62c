import { type BigIntStats, lstatSync, mkdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { systemPath } from '../../common/byte_names';
import type { BesideNotes } from '../beside_notes';
import type { FolderUse, HeldFolder, HoldFolder } from '../held_folder';
import { changed, type NodeVersion } from '../identity';
import { entriesIn } from '../names';

/** A folder that a transfer looks at, held until its block ends. */
export class TransferFolder implements Disposable {
  readonly info: BigIntStats;

  constructor(
    readonly path: string,
    readonly folder: HeldFolder,
  ) {
    this.info = folder.lstat('.');
  }

  static at(hold: HoldFolder, path: string, use?: FolderUse): TransferFolder {
    return new TransferFolder(path, hold(path, use));
  }

  [Symbol.dispose](): void {
    this.folder[Symbol.dispose]();
  }
}

/**
 * A folder in which a transfer changes names. New and old files lie meanwhile in a private folder inside,
 * which is deleted at the end.
 */
export class Workplace extends TransferFolder {
  #work: { name: string; folder: HeldFolder } | null = null;
  #names = 0;
  #isKept = false;

  constructor(
    private readonly hold: HoldFolder,
    path: string,
    use: FolderUse,
    private readonly beside: BesideNotes,
  ) {
    super(path, hold(path, use));
  }

  async work(): Promise<HeldFolder> {
    if (this.#work) return this.#work.folder;
    const name = newBesideName();
    const path = join(this.path, name);
    await this.beside.note({ kind: 'copy', path });
    try {
      mkdirSync(this.folder.pathTo(name), 0o700);
      this.#work = { name, folder: this.hold(path) };
      return this.#work.folder;
    } catch (error) {
      this.beside.forget(path);
      throw error;
    }
  }

  /**
   * Whether a path leads to a name in this folder. On a memory stick the case of its letters makes no difference, and
   * the numbers of the files don't tell: they may be others each time that somebody asks.
   */
  async isPathOf(name: string, path: string): Promise<boolean> {
    const own = join(this.path, name);
    if (own === path) return true;
    if (own.toLowerCase() !== path.toLowerCase()) return false;
    await this.work();
    return this.#work !== null && lookUp(this, this.#work.name.toUpperCase()) !== null;
  }

  /** A name that is free in the private folder. */
  newName(): string {
    this.#names += 1;
    return String(this.#names);
  }

  /**
   * Keeps the private folder, because something in it is somebody's own. `original` is the name that it had
   * in this folder.
   */
  async keep(name: string, original: string): Promise<void> {
    if (!this.#work) return;
    this.#isKept = true;
    const path = join(this.path, this.#work.name);
    this.beside.forget(path);
    await this.beside.note({
      kind: 'original',
      path: join(path, name),
      name: join(this.path, original),
    });
  }

  /** Deletes the private folder, unless it has to be kept. */
  close(): void {
    if (!this.#work) return;
    if (!this.#isKept) this.#remove(this.#work);
    this.#work.folder[Symbol.dispose]();
    this.#work = null;
  }

  override [Symbol.dispose](): void {
    this.close();
    super[Symbol.dispose]();
  }

  #remove({ name, folder }: { name: string; folder: HeldFolder }): void {
    try {
      for (const entry of entriesIn(String(folder.pathTo('.')))) folder.unlink(entry.name);
      rmdirSync(this.folder.pathTo(name));
      this.beside.forget(join(this.path, name));
    } catch {
      // The program knows of the folder, and removes it the next time that it starts.
    }
  }
}

/** Windows gives a volume one number by a path and another one by what is open, so neither counts. */
const hasDevices = process.platform !== 'win32';

export function versionOf({ dev, ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): NodeVersion {
  return {
    device: hasDevices ? String(dev) : '0',
    inode: String(ino),
    mode: String(mode),
    size: String(size),
    modifiedNs: String(mtimeNs),
    changedNs: String(ctimeNs),
  };
}

/** Tells each file of this machine from every other one. */
export const nodeKey = ({ dev, ino }: BigIntStats) => `${dev}:${ino}`;

/** Describes what has a name, and null when the name is free. Links aren't followed. */
export function lookUp({ folder }: TransferFolder, name: string): BigIntStats | null {
  try {
    return folder.lstat(name);
  } catch (error) {
    if ((error as { code?: string }).code === 'ENOENT') return null;
    throw error;
  }
}

/**
 * Fails when the folder was moved away. It is held all the same, but the person means the one at the path.
 */
export function requireInPlace({ path, info }: TransferFolder): void {
  const present = lstatSync(systemPath(path), { bigint: true });
  if (present.ino !== info.ino || present.dev !== info.dev) throw changed();
}
