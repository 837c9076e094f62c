import { stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { ENDS_BYTES, localPieces, readEnds } from '../storage/watch_source';
import type { Side } from './side';
import type { TransferTask } from './types';

/**
 * Gives a file's size if it has arrived whole after all: the line may have been lost after the last byte, and
 * before the answer to that. Null where the two files differ.
 */
export async function sizeIfArrived(
  { direction, sourcePath, targetPath, completedBytes, endedAt }: TransferTask,
  server: Side,
): Promise<number | null> {
  const [here, there] = direction === 'upload' ? [sourcePath, targetPath] : [targetPath, sourcePath];
  const [ours, found] = await Promise.all([stat(systemPath(here)), server.find(there, 'through links')]);
  const { size } = ours;
  // A file on this machine that was changed after that attempt may be another one of the same size.
  if (Math.max(ours.mtimeMs, ours.ctimeMs) > (endedAt ?? 0)) return null;
  // Only the ends of the files are compared below. For a large file that says too little, unless the attempt
  // had sent all of it.
  if (size !== found?.metadata.size || (size > ENDS_BYTES && completedBytes < size)) return null;
  const [ends, endsThere] = await Promise.all([
    readEnds(localPieces(here), size),
    readEnds(server.piecesOf(there), size),
  ]);
  return ends.equals(endsThere) ? size : null;
}
