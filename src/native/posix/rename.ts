import { posix } from 'node:path';
import { changed, requireFolder, requireNode } from '../identity';
import type { MoveRequest, RenameRequest } from '../operations';
import { PosixFolder } from './folder';

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  requireNode(folder.lstat(name), expected);
  folder.rename(name, posix.basename(target));
}

export function move({ source, target, expected, targetParentDevice, targetParentInode }: MoveRequest): void {
  // A path through the program's own descriptor is a link by nature.
  const hold = expected.parentDescriptor === undefined ? PosixFolder.reach : PosixFolder.at;
  using from = hold(posix.dirname(source));
  using to = PosixFolder.reach(posix.dirname(target));
  requireFolder(from, expected);
  requireFolder(to, { parentDevice: targetParentDevice, parentInode: targetParentInode });
  const name = posix.basename(source);
  const node = from.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink()) throw changed();
  from.rename(name, posix.basename(target), to);
}
