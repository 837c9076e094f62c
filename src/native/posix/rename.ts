import { posix } from 'node:path';
import { LocalError } from '../../local/local_error';
import { requireFolder, requireNode } from '../identity';
import type { RenameRequest } from '../operations';
import { PosixFolder } from './folder';

export function rename({ path, target, expected }: RenameRequest): void {
  using folder = PosixFolder.at(posix.dirname(path));
  const [name, newName] = [posix.basename(path), posix.basename(target)];
  requireFolder(folder, expected);
  requireNode(folder.lstat(name), expected);
  folder.rename(name, newName);
  // What somebody else has done right after the rename must not pass for its result.
  if (folder.has(name)) throw new LocalError('LOCAL_FILE_EXISTS');
  if (String(folder.lstat(newName).ino) !== expected.inode)
    throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
}
