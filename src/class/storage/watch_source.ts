import { lstat, open } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { TransferError } from '../../common/transfer_error';
import { localMetadata, type NodeMetadata } from '../../local/tree_stamp';

/** So many bytes of a file's beginning, and of its end, are compared. */
const PIECE_BYTES = 32 * 1024;
/** Files up to this size are compared whole. */
export const ENDS_BYTES = 2 * PIECE_BYTES;

/** Tells whether so many first bytes are the same at the source and in the file that has arrived. */
export type IsSameStart = (arrived: string, bytes: number) => Promise<boolean>;

/** Looks at the source once more, and compares it with the file that has arrived. */
export type RequireUnchanged = (arrived: string) => Promise<void>;

export type ReadPiece = (position: number, length: number) => Promise<Buffer>;

/**
 * Looks at a file that is about to be sent, and gives the last look at it, which fails when the file was
 * rewritten meanwhile. A file that only got longer, such as a log, has arrived as it was at first. A database
 * is written to in its middle, and may have arrived half old and half new: once a file's time has moved, all
 * that has arrived is compared.
 */
export async function watchSource(
  look: () => Promise<NodeMetadata>,
  read: ReadPiece,
  size: number,
  isSameStart: IsSameStart,
): Promise<RequireUnchanged> {
  const [before, ends] = await Promise.all([look(), readEnds(read, size)]);
  return async (arrived) => {
    // A server tells the time in whole seconds, in which much can happen, so the ends are compared, too.
    const [now, endsNow] = await Promise.all([look(), readEnds(read, size)]);
    const isOther = before.inode !== now.inode || before.device !== now.device;
    const isUntouched = now.modified === before.modified && now.size === before.size;
    const isSame = !isOther && endsNow.equals(ends) && (isUntouched || (await isSameStart(arrived, size)));
    if (!isSame) throw new TransferError('SFTP_TRANSFER_SOURCE_CHANGED');
  };
}

/** Watches a file of this machine. */
export function watchLocal(path: string, size: number, isSameStart: IsSameStart): Promise<RequireUnchanged> {
  const look = async () => localMetadata(await lstat(systemPath(path)));
  return watchSource(look, localPieces(path), size, isSameStart);
}

/** Reads the first and the last piece of a file. They tell two files of the same length from each other. */
export async function readEnds(read: ReadPiece, size: number): Promise<Buffer> {
  const length = Math.min(PIECE_BYTES, size);
  if (length === 0) return Buffer.alloc(0);
  if (length === size) return read(0, size);
  return Buffer.concat(await Promise.all([read(0, length), read(size - length, length)]));
}

/**
 * Tells whether the last piece of so many bytes is the same in both files: enough to see that nobody has
 * touched a part.
 */
export async function endsAlike(one: ReadPiece, other: ReadPiece, size: number): Promise<boolean> {
  const start = Math.max(0, size - PIECE_BYTES);
  const [ours, theirs] = await Promise.all([one(start, size - start), other(start, size - start)]);
  return ours.length === size - start && ours.equals(theirs);
}

export const localPieces =
  (path: string): ReadPiece =>
  async (position, length) => {
    const file = await open(systemPath(path));
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
      return buffer.subarray(0, bytesRead);
    } finally {
      await file.close();
    }
  };
