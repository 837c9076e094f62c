/** Never run: what macOS leaves to the helper, where the program has no hold on a file. */
import { lchmodSync } from 'node:fs';
import { posix } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import { requireFolder, requireNode } from '../identity';
import type { AttributesRequest } from '../operations';
import { PosixFolder } from './folder';

export function setAttributes({ path, expected, attributes }: AttributesRequest): void {
  if (process.platform !== 'darwin') throw unsupported();
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink() || !('mode' in attributes)) throw unsupported();
  folder.enter();
  lchmodSync(name, attributes.mode);
}

const unsupported = () => new LocalFileError('LOCAL_FILE_UNSUPPORTED');
