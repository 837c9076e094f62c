import type { BigIntStats } from 'node:fs';
import { dirname, join } from 'node:path';
import { nodeKey, type Workplace } from './transfer_folder';

/**
 * Remembers what a transfer has put in place. None of it may be replaced by a later file of the same name.
 */
export class OwnFiles {
  readonly #nodes = new Set<string>();
  readonly #folders = new Set<string>();
  /** All paths, found by their form in small letters. */
  readonly #paths = new Map<string, string[]>();

  add(path: string, info: BigIntStats): void {
    this.#nodes.add(nodeKey(info));
    const alike = path.toLowerCase();
    this.#paths.set(alike, [...(this.#paths.get(alike) ?? []), path]);
  }

  /** Adds a folder with all that is in it. */
  addWhole(path: string): void {
    this.#folders.add(path);
  }

  async has(to: Workplace, name: string, found: BigIntStats): Promise<boolean> {
    if (this.#nodes.has(nodeKey(found))) return true;
    if (this.#folders.size > 0)
      for (let path = to.path; path !== dirname(path); path = dirname(path))
        if (this.#folders.has(path)) return true;
    for (const path of this.#paths.get(join(to.path, name).toLowerCase()) ?? [])
      if (await to.isPathOf(name, path)) return true;
    return false;
  }
}
