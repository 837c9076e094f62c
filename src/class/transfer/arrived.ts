import { stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { ENDS_BYTES, localPieces, readEnds } from '../storage/watch_source';
import type { Side } from './side';
import type { TransferTask } from './types';

/**
 * The size of a file that stands at its target already: the line may have been lost after its last byte, and before the
 * answer to that. Null where the two differ.
 */
export async function sizeIfArrived(
  { direction, sourcePath, targetPath, completedBytes, endedAt }: TransferTask,
  server: Side,
): Promise<number | null> {
  const [here, there] = direction === 'upload' ? [sourcePath, targetPath] : [targetPath, sourcePath];
  const [ours, found] = await Promise.all([stat(systemPath(here)), server.find(there, 'through links')]);
  const { size } = ours;
  // A file that was changed after that attempt may be another one of the same size.
  if (Math.max(ours.mtimeMs, ours.ctimeMs) > (endedAt ?? 0)) return null;
  // Only the ends are compared below. Of a large file they say too little, unless the attempt had sent all of it.
  if (size !== found?.metadata.size || (size > ENDS_BYTES && completedBytes < size)) return null;
  const [ends, endsThere] = await Promise.all([
    readEnds(localPieces(here), size),
    readEnds(server.piecesOf(there), size),
  ]);
  return ends.equals(endsThere) ? size : null;
}
