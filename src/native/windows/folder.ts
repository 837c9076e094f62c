import {
  type BigIntStats,
  closeSync,
  fstatSync,
  futimesSync,
  linkSync,
  lstatSync,
  openSync,
  renameSync,
  unlinkSync,
} from 'node:fs';
import { win32 } from 'node:path';
import { LocalError } from '../../local/local_error';
import type { HeldFile, HeldFolder } from '../held_folder';
import { changed } from '../identity';
import type { NodeIdentity, WorkingRoot } from '../operations';
import { ATTRIBUTE } from './attribute_bits';
import { isIdentity } from './identity';
import { ACCESS, HeldNode, type NodeInformation } from './node';

/** A path of more levels is not one that a person made. */
const MAX_LEVELS = 256;

/**
 * A folder and all folders above it, held open so that nobody can rename or delete one of them. A path into
 * the folder leads to the same place until the block ends. Untested: this has never run.
 */
export class WindowsFolder implements HeldFolder {
  readonly #nodes: HeldNode[] = [];

  /** When a root is given, it must still be on the way, and be the same folder. */
  constructor(
    readonly path: string,
    root?: WorkingRoot,
  ) {
    const { root: drive } = win32.parse(path);
    const names = path.slice(drive.length).split('\\').filter(Boolean);
    if (names.length >= MAX_LEVELS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    let isWithin = !root;
    try {
      for (let count = 0; count <= names.length; count++) {
        const node = new HeldNode(win32.join(drive, ...names.slice(0, count)), ACCESS.readAttributes);
        this.#nodes.push(node);
        const { info } = node;
        if (!(info.attributes & ATTRIBUTE.directory) || info.attributes & ATTRIBUTE.reparsePoint)
          throw changed();
        if (!root || keyOf(node.path) !== keyOf(root.path)) continue;
        if (!isIdentity(info, root)) throw changed();
        isWithin = true;
      }
      if (!isWithin) throw changed();
    } catch (error) {
      this[Symbol.dispose]();
      throw error;
    }
  }

  get info(): NodeInformation {
    const folder = this.#nodes.at(-1);
    if (!folder) throw changed();
    return folder.info;
  }

  isIdentity(identity: NodeIdentity): boolean {
    return isIdentity(this.info, identity);
  }

  /** Access lists decide that, which shows only when something is changed. */
  mayChange(): boolean {
    return true;
  }

  lstat(name: string): BigIntStats {
    return lstatSync(this.pathTo(name), { bigint: true });
  }

  open(name: string): HeldFile {
    return new WindowsFile(openSync(this.pathTo(name), 'r'));
  }

  openToWrite(name: string): HeldFile {
    return new WindowsFile(openSync(this.pathTo(name), 'r+'));
  }

  create(name: string): HeldFile {
    return new WindowsFile(openSync(this.pathTo(name), 'wx+'));
  }

  rename(name: string, newName: string, to: HeldFolder = this): void {
    if (!(to instanceof WindowsFolder)) throw new TypeError('A folder of another kind.');
    using node = new HeldNode(this.pathTo(name), ACCESS.delete | ACCESS.readAttributes);
    node.rename(to.pathTo(newName));
  }

  renameOver(name: string, newName: string, to: HeldFolder = this): void {
    renameSync(this.pathTo(name), to.pathTo(newName));
  }

  link(name: string, newName: string, to: HeldFolder = this): void {
    linkSync(this.pathTo(name), to.pathTo(newName));
  }

  setRights(): void {}

  becomeLike(): boolean {
    return false;
  }

  keepFactsOf(): void {}

  keepLinkFacts(): void {}

  swap(): never {
    throw Object.assign(new Error('ENOSYS'), { code: 'ENOSYS' });
  }

  unlink(name: string): void {
    unlinkSync(this.pathTo(name));
  }

  /** On Windows, names are durable as soon as they are there. */
  sync(): void {}

  [Symbol.dispose](): void {
    for (const node of this.#nodes.splice(0)) node[Symbol.dispose]();
  }

  pathTo(name: string): string {
    return win32.join(this.path, name);
  }
}

class WindowsFile implements HeldFile {
  constructor(readonly descriptor: number) {}

  setRights(): void {}

  becomeLike(): boolean {
    return true;
  }

  keepFactsOf(_: unknown, { atimeNs, mtimeNs }: BigIntStats): void {
    futimesSync(this.descriptor, Number(atimeNs) / 1e9, Number(mtimeNs) / 1e9);
  }

  get info(): BigIntStats {
    return fstatSync(this.descriptor, { bigint: true });
  }

  [Symbol.dispose](): void {
    closeSync(this.descriptor);
  }
}

const keyOf = (path: string) => path.replace(/\\+$/, '').toLowerCase();
