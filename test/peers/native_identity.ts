/*
 * Reads a node and its parent folder from the file system and writes their numbers as text, for
 * comparison with an identity that was recorded.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import type { LocalFileNativeIdentity } from '../../src/types/local_file_identity';

/** What somebody who looks at the node now would expect of it. */
export function identityOf(path: string): LocalFileNativeIdentity {
  // A symbolic link is described itself, not its target. Big integers keep nanoseconds and large
  // inode numbers exact.
  const node = lstatSync(path, { bigint: true });
  const parentPath = realpathSync(dirname(path));
  const parent = lstatSync(parentPath, { bigint: true });
  return {
    device: String(node.dev),
    inode: String(node.ino),
    modifiedNs: String(node.mtimeNs),
    changedNs: String(node.ctimeNs),
    mode: String(node.mode),
    size: String(node.size),
    parentDevice: String(parent.dev),
    parentInode: String(parent.ino),
    parentPath,
    windowsAttributes: null,
  };
}
