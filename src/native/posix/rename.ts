import { posix } from 'node:path';
import { requireFolder, requireNode } from '../identity';
import type { RenameRequest } from '../operations';
import { PosixFolder } from './folder';

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  requireNode(folder.lstat(name), expected);
  folder.rename(name, posix.basename(target));
}
