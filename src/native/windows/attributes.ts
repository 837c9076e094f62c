/** Never run. */
import { readdirSync } from 'node:fs';
import { win32 } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import { requireFolder } from '../identity';
import type { AttributesRequest, RemoveRequest } from '../operations';
import { WindowsFolder } from './folder';
import { requireNode } from './identity';
import { ACCESS, ATTRIBUTE, attributesOf, HeldNode } from './node';

/** One that can't be read doesn't keep the others. */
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

/** Beyond them a removal takes longer than anybody waits for it. */
const MAX_DEPTH = 128;
const MAX_NODES = 100_000;

/** Stops at the first node that can't go; what went before it is gone. */
export function remove({ path, expected }: RemoveRequest): void {
  using folder = new WindowsFolder(win32.dirname(path));
  requireFolder(folder, expected);
  using node = new HeldNode(path, REMOVING);
  requireNode(node, folder.info, expected);
  removeNode(node, folder.info.device, 0, { nodes: 0 });
}

const REMOVING = ACCESS.delete | ACCESS.readAttributes;

function removeNode(node: HeldNode, device: string, depth: number, count: { nodes: number }): void {
  count.nodes += 1;
  if (depth > MAX_DEPTH || count.nodes > MAX_NODES) throw new LocalFileError('LOCAL_RESOURCE_LIMIT');
  const { info } = node;
  if (info.device !== device) throw unsupported();
  if (!(info.attributes & ATTRIBUTE.reparsePoint)) {
    if (info.attributes & ATTRIBUTE.readOnly) throw new LocalFileError('LOCAL_FILE_READ_ONLY');
    if (info.attributes & ATTRIBUTE.directory) {
      for (const name of readdirSync(node.path)) {
        using entry = new HeldNode(win32.join(node.path, name), REMOVING);
        removeNode(entry, device, depth + 1, count);
      }
    }
  }
  node.remove();
}

const unsupported = () => new LocalFileError('LOCAL_FILE_UNSUPPORTED');
