/** Never run. */
import { win32 } from 'node:path';
import type { DisplaceRequest, MoveRequest, RenameRequest } from '../operations';
import { HeldFolder } from './folder';
import { changed, requireFolder, requireNode } from './identity';
import { ACCESS, ATTRIBUTE, HeldNode } from './node';

const RENAMING = ACCESS.delete | ACCESS.readAttributes;

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = new HeldFolder(win32.dirname(path));
  requireFolder(folder.info, expected);
  using node = new HeldNode(path, RENAMING);
  requireNode(node, folder.info, expected);
  node.rename(win32.join(folder.path, win32.basename(target)));
}

export function move({ source, target, expected, targetParentDevice, targetParentInode }: MoveRequest): void {
  using from = new HeldFolder(win32.dirname(source));
  requireFolder(from.info, expected);
  using to = new HeldFolder(win32.dirname(target));
  requireFolder(to.info, { parentDevice: targetParentDevice, parentInode: targetParentInode });
  using node = new HeldNode(source, RENAMING);
  requireNode(node, from.info, expected);
  if (node.info.attributes & ATTRIBUTE.reparsePoint) throw changed();
  node.rename(target);
}

/** Two names can't be swapped here; both files are held until each has its new one. */
export function displace({ source, target, backup, expected, expectedTarget }: DisplaceRequest): void {
  using folder = new HeldFolder(win32.dirname(target));
  requireFolder(folder.info, expectedTarget);
  using next = new HeldNode(source, RENAMING);
  using old = new HeldNode(target, RENAMING);
  requireNode(next, folder.info, expected);
  requireNode(old, folder.info, expectedTarget);
  old.rename(backup);
  try {
    next.rename(target);
  } catch (error) {
    old.rename(target);
    throw error;
  }
}
