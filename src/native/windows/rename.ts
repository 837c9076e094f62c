/** Never run. */
import { win32 } from 'node:path';
import { changed, requireFolder } from '../identity';
import type { MoveRequest, RenameRequest } from '../operations';
import { WindowsFolder } from './folder';
import { requireNode } from './identity';
import { ACCESS, ATTRIBUTE, HeldNode } from './node';

const RENAMING = ACCESS.delete | ACCESS.readAttributes;

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = new WindowsFolder(win32.dirname(path));
  requireFolder(folder, expected);
  using node = new HeldNode(path, RENAMING);
  requireNode(node, folder.info, expected);
  node.rename(win32.join(folder.path, win32.basename(target)));
}

export function move({ source, target, expected, targetParentDevice, targetParentInode }: MoveRequest): void {
  using from = new WindowsFolder(win32.dirname(source));
  requireFolder(from, expected);
  using to = new WindowsFolder(win32.dirname(target));
  requireFolder(to, { parentDevice: targetParentDevice, parentInode: targetParentInode });
  using node = new HeldNode(source, RENAMING);
  requireNode(node, from.info, expected);
  if (node.info.attributes & ATTRIBUTE.reparsePoint) throw changed();
  node.rename(target);
}
