import type { BigIntStats } from 'node:fs';
import { LocalError } from '../local/local_error';
import type { LocalFileNativeIdentity } from '../types/local_file_identity';
import type { HeldFolder } from './held_folder';
import type { NodeIdentity } from './operations';

/** What shows whether a file or folder has changed since. */
export type NodeVersion = Pick<
  LocalFileNativeIdentity,
  'device' | 'inode' | 'mode' | 'size' | 'modifiedNs' | 'changedNs'
>;

/**
 * Whether this is the expected node. The mode counts when it is given, and the device when it is known: on
 * Windows, "0" says that it isn't.
 */
export function isIdentity(node: BigIntStats, { device, inode, mode }: NodeIdentity): boolean {
  const isNode = (device === '0' || String(node.dev) === device) && String(node.ino) === inode;
  return isNode && (mode === undefined || String(node.mode) === mode);
}

export function requireFolder(
  folder: Pick<HeldFolder, 'isIdentity'>,
  { parentDevice, parentInode }: Pick<LocalFileNativeIdentity, 'parentDevice' | 'parentInode'>,
): void {
  if (!folder.isIdentity({ device: parentDevice, inode: parentInode })) throw changed();
}

/** Fails unless this is the same node, and nothing of it has changed since it was looked at. */
export function requireNode(node: BigIntStats, expected: NodeVersion): void {
  if (String(node.ctimeNs) !== expected.changedNs) throw changed();
  requireContent(node, expected);
}

/**
 * Fails unless this is the same node with the same content. The time of the last change isn't compared,
 * because a new name alone changes it.
 */
export function requireContent(node: BigIntStats, expected: NodeVersion): void {
  const isSame =
    isIdentity(node, expected) &&
    String(node.mtimeNs) === expected.modifiedNs &&
    String(node.size) === expected.size;
  if (!isSame) throw changed();
}

export const changed = () => new LocalError('LOCAL_FILE_CHANGED');
