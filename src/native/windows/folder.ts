import { win32 } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import type { WorkingRoot } from '../operations';
import { changed, isIdentity } from './identity';
import { ACCESS, ATTRIBUTE, HeldNode, type NodeInformation } from './node';

/** A path of more levels is not one that a person made. */
const MAX_LEVELS = 256;

/**
 * Never run: a folder and all folders above it, held open so that nobody can rename or delete one of
 * them. A path into the folder leads to the same place until the block ends.
 */
export class HeldFolder {
  readonly #nodes: HeldNode[] = [];

  /** The root that somebody may work in must still be on the way, and the same one. */
  constructor(
    readonly path: string,
    root?: WorkingRoot,
  ) {
    const { root: drive } = win32.parse(path);
    const names = path.slice(drive.length).split('\\').filter(Boolean);
    if (names.length >= MAX_LEVELS) throw new LocalFileError('LOCAL_RESOURCE_LIMIT');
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

  [Symbol.dispose](): void {
    for (const node of this.#nodes.splice(0)) node[Symbol.dispose]();
  }
}

const keyOf = (path: string) => path.replace(/\\+$/, '').toLowerCase();
