import { chmodSync, lchmodSync } from 'node:fs';
import { posix } from 'node:path';
import { LocalError } from '../../local/local_error';
import { requireFolder, requireNode } from '../identity';
import type { AttributesRequest } from '../operations';
import { PosixFolder } from './folder';

export function setAttributes({ path, expected, attributes }: AttributesRequest): void {
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  if (node.isSymbolicLink() || !('mode' in attributes)) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  if (process.platform !== 'linux') {
    // Untested: this has never run.
    lchmodSync(folder.pathTo(name), attributes.mode);
    return;
  }
  // Goes through the node itself, which may not even be readable for its owner, who may want that right back.
  using held = folder.hold(name);
  requireNode(held.info, expected);
  chmodSync(`/proc/self/fd/${held.descriptor}`, attributes.mode);
}
