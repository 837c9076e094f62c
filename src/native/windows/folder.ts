import { win32 } from 'node:path';
import { changed } from './identity';
import { ACCESS, ATTRIBUTE, HeldNode, type NodeInformation } from './node';

/** Called with every folder on the way, the root first. */
export type OnFolder = (path: string, info: NodeInformation) => void;

/**
 * Never run: a folder and all folders above it, held open so that nobody can rename or delete one of
 * them. A path into the folder leads to the same place until the block ends.
 */
export class HeldFolder {
  readonly #nodes: HeldNode[] = [];

  constructor(
    readonly path: string,
    onFolder?: OnFolder,
  ) {
    const { root } = win32.parse(path);
    const names = path.slice(root.length).split('\\').filter(Boolean);
    try {
      for (let count = 0; count <= names.length; count++) {
        const node = new HeldNode(win32.join(root, ...names.slice(0, count)), ACCESS.readAttributes);
        this.#nodes.push(node);
        const { info } = node;
        if (!(info.attributes & ATTRIBUTE.directory) || info.attributes & ATTRIBUTE.reparsePoint)
          throw changed();
        onFolder?.(node.path, info);
      }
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
