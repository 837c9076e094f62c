import type { BigIntStats } from 'node:fs';
import { join } from 'node:path';
import { nodeKey, type Workplace } from './place';

/** What a transfer has put in place: nothing of it may make room for a later file of the same name. */
export class OwnFiles {
  readonly #nodes = new Set<string>();
  /** By what they are without the case of their letters. */
  readonly #paths = new Map<string, string[]>();

  add(path: string, info: BigIntStats): void {
    this.#nodes.add(nodeKey(info));
    const alike = path.toLowerCase();
    this.#paths.set(alike, [...(this.#paths.get(alike) ?? []), path]);
  }

  async has(to: Workplace, name: string, found: BigIntStats): Promise<boolean> {
    if (this.#nodes.has(nodeKey(found))) return true;
    for (const path of this.#paths.get(join(to.path, name).toLowerCase()) ?? [])
      if (await to.isPathOf(name, path)) return true;
    return false;
  }
}
