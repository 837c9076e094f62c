import type { BigIntStats } from 'node:fs';
import { LocalFileError } from '../../class/local/path';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';

export function requireFolder(
  folder: BigIntStats,
  { parentDevice, parentInode }: Pick<LocalFileNativeIdentity, 'parentDevice' | 'parentInode'>,
): void {
  if (String(folder.dev) !== parentDevice || String(folder.ino) !== parentInode) throw changed();
}

/** The same node, and nothing of it has changed since it was looked at. */
export function requireNode(node: BigIntStats, expected: LocalFileNativeIdentity): void {
  if (String(node.ctimeNs) !== expected.changedNs) throw changed();
  requireContent(node, expected);
}

/** The same node with the same content. A new name alone already counts as a change of the node. */
export function requireContent(node: BigIntStats, expected: LocalFileNativeIdentity): void {
  const isSame =
    String(node.dev) === expected.device &&
    String(node.ino) === expected.inode &&
    String(node.mtimeNs) === expected.modifiedNs &&
    String(node.mode) === expected.mode &&
    String(node.size) === expected.size;
  if (!isSame) throw changed();
}

export const changed = () => new LocalFileError('LOCAL_FILE_CHANGED');
