/** Renames a node on Windows. Untested: this has never run. */
import { win32 } from 'node:path';
import { requireFolder } from '../identity';
import type { RenameRequest } from '../operations';
import { WindowsFolder } from './folder';
import { requireNode } from './identity';
import { ACCESS, HeldNode } from './node';

const RENAMING = ACCESS.delete | ACCESS.readAttributes;

export function rename({ path, target, expected }: RenameRequest): void {
  // Both handles last until the function ends, and the node's is closed before the folder's. The
  // folder is checked before the node is even opened.
  using folder = new WindowsFolder(win32.dirname(path));
  requireFolder(folder, expected);
  using node = new HeldNode(path, RENAMING);
  requireNode(node, folder.info, expected);
  // Only the last part of `target` counts: `D:\b\new.txt` becomes `new.txt` in the held folder.
  node.rename(win32.join(folder.path, win32.basename(target)));
}
