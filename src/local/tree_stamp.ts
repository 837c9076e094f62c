import type { Stats } from 'node:fs';
import { TransferError } from '../common/transfer_error';

/** Most levels of folders in a tree, the root included. */
export const MOST_LEVELS = 128;
const MAX_NAME_LENGTH = 256;
const MAX_PATH_LENGTH = 8192;

/**
 * Fails for a name that is too long, empty or holds a zero byte. A line break is no reason to refuse the
 * whole folder.
 */
export function checkedName(name: string): string {
  return checkedLength(name, MAX_NAME_LENGTH);
}

export function checkedPath(path: string): string {
  return checkedLength(path, MAX_PATH_LENGTH);
}

function checkedLength(text: string, maximum: number): string {
  const isPossible = text !== '' && text.length <= maximum && !text.includes('\0');
  if (!isPossible) throw new TransferError('SFTP_TRANSFER_INVALID');
  return text;
}

export interface NodeMetadata {
  mode: number;
  /** Size and time are null for a directory: the names in it say more than these. */
  size: number | null;
  modified: number | null;
  /** Device and inode are only known of files on this machine. */
  device?: number;
  inode?: number;
}

export const localMetadata = (found: Stats): NodeMetadata => ({
  ...contentOf(found, found.mtimeMs),
  device: found.dev,
  inode: found.ino,
});

/**
 * What shows that a file has changed. The access time isn't part of it, since looking at a tree changes that.
 */
export const contentOf = (
  found: { isDirectory(): boolean; mode: number; size: number },
  modified: number,
): NodeMetadata => ({
  mode: found.mode,
  size: found.isDirectory() ? null : found.size,
  modified: found.isDirectory() ? null : modified,
});

/**
 * Whether the old content has changed. A file that only got longer, such as a log, can be sent up to the
 * length that it had.
 */
export function isRewritten(before: NodeMetadata, now: NodeMetadata): boolean {
  if (before.inode !== now.inode || before.device !== now.device) return true;
  const size = before.size ?? 0;
  const grown = (now.size ?? 0) - size;
  return grown < 0 || (grown === 0 && size > 0 && before.modified !== now.modified);
}

export function refuseUnsafe(): never {
  throw new TransferError('SFTP_TRANSFER_ARCHIVE_UNSAFE');
}
