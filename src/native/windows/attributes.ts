/** Attributes and deletion on Windows. Untested: this has never run. */

import { readdirSync } from 'node:fs';
import { win32 } from 'node:path';
import { LocalError } from '../../local/local_error';
import { requireFolder } from '../identity';
import type { AttributesRequest, RemoveRequest } from '../operations';
import { ATTRIBUTE } from './attribute_bits';
import { WindowsFolder } from './folder';
import { requireNode } from './identity';
import { ACCESS, attributesOf, HeldNode } from './node';

/** Gives the attribute word of each path, or the code of the error that kept it from being read. */
export function windowsAttributes(paths: string[]): (number | string)[] {
  return paths.map((path) => {
    try {
      return attributesOf(path);
    } catch (error) {
      return (error as { code: string }).code;
    }
  });
}

export function setAttributes({ path, expected, attributes }: AttributesRequest): void {
  using folder = new WindowsFolder(win32.dirname(path));
  requireFolder(folder, expected);
  using node = new HeldNode(path, ACCESS.readAttributes | ACCESS.writeAttributes);
  requireNode(node, folder.info, expected);
  const present = node.info.attributes;
  if (present & ATTRIBUTE.reparsePoint || !('hidden' in attributes)) throw unsupported();
  const others = present & ~(ATTRIBUTE.readOnly | ATTRIBUTE.hidden);
  const { readOnly, hidden } = attributes;
  node.setAttributes(others | (readOnly ? ATTRIBUTE.readOnly : 0) | (hidden ? ATTRIBUTE.hidden : 0));
}

/** Beyond these limits, a removal takes longer than anybody waits for it. */
const MAX_DEPTH = 128;
const MAX_NODES = 100_000;

/** Looks through the whole tree first, and deletes nothing when something in it can't go. */
export async function remove({ path, expected }: RemoveRequest): Promise<void> {
  using folder = new WindowsFolder(win32.dirname(path));
  requireFolder(folder, expected);
  using node = new HeldNode(path, REMOVING);
  requireNode(node, folder.info, expected);
  const removal = new Removal(folder.info.device);
  removal.look(node, 0);
  removal.remove(node);
}

const REMOVING = ACCESS.delete | ACCESS.readAttributes | ACCESS.writeAttributes;

class Removal {
  #nodes = 0;

  constructor(private readonly device: string) {}

  look(node: HeldNode, depth: number): void {
    this.#nodes += 1;
    if (depth > MAX_DEPTH || this.#nodes > MAX_NODES) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    if (node.info.device !== this.device) throw unsupported();
    for (const path of pathsIn(node)) {
      // This fails for a node that the user may not remove.
      using entry = new HeldNode(path, REMOVING);
      this.look(entry, depth + 1);
    }
  }

  remove(node: HeldNode): void {
    for (const path of pathsIn(node)) {
      using entry = new HeldNode(path, REMOVING);
      this.remove(entry);
    }
    const { attributes } = node.info;
    if (attributes & ATTRIBUTE.readOnly) node.setAttributes(attributes & ~ATTRIBUTE.readOnly);
    node.remove();
  }
}

/** Links aren't followed: for a link the list is empty. */
function pathsIn({ path, info: { attributes } }: HeldNode): string[] {
  if (attributes & ATTRIBUTE.reparsePoint || !(attributes & ATTRIBUTE.directory)) return [];
  return readdirSync(path).map((name) => win32.join(path, name));
}

const unsupported = () => new LocalError('LOCAL_FILE_UNSUPPORTED');
