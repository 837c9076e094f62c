import { posix } from 'node:path';
import type { MoveRequest, RenameRequest } from '../operations';
import { HeldFolder } from './folder';
import { changed, requireFolder, requireNode } from './identity';

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = HeldFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder.info, expected);
  requireNode(folder.lstat(name), expected);
  folder.rename(name, posix.basename(target));
}

export function move({ source, target, expected, targetParentDevice, targetParentInode }: MoveRequest): void {
  // A path through the program's own descriptor is a link by nature.
  const hold = expected.parentDescriptor === undefined ? HeldFolder.reach : HeldFolder.at;
  using from = hold(posix.dirname(source));
  using to = HeldFolder.reach(posix.dirname(target));
  requireFolder(from.info, expected);
  requireFolder(to.info, { parentDevice: targetParentDevice, parentInode: targetParentInode });
  const name = posix.basename(source);
  const node = from.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink()) throw changed();
  from.rename(name, posix.basename(target), to);
}
