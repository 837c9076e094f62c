/** Never run: what macOS leaves to the helper, where the program has no hold on a file. */
import { lchmodSync } from 'node:fs';
import { posix } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import type { AttributesRequest } from '../operations';
import { HeldFolder } from './folder';
import { requireFolder, requireNode } from './identity';

export function setAttributes({ path, expected, attributes }: AttributesRequest): void {
  if (process.platform !== 'darwin') throw unsupported();
  using folder = HeldFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder.info, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink() || !('mode' in attributes)) throw unsupported();
  folder.enter();
  lchmodSync(name, attributes.mode);
}

const unsupported = () => new LocalFileError('LOCAL_FILE_UNSUPPORTED');
