import { posix } from 'node:path';
import type { RenameRequest } from '../operations';
import { HeldFolder } from './folder';
import { requireFolder, requireNode } from './identity';

export function rename({ path, target, expected }: RenameRequest): void {
  const folder = HeldFolder.at(posix.dirname(path));
  try {
    const name = posix.basename(path);
    requireFolder(folder.info, expected);
    requireNode(folder.lstat(name), expected);
    folder.rename(name, posix.basename(target));
  } finally {
    folder.close();
  }
}
