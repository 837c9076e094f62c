import { stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import type { Side } from './side';
import type { TransferTask } from './types';
import { ENDS_BYTES, localPieces, readEnds } from './watch_source';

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
  // What has been changed since needs no other size.
  if (Math.max(ours.mtimeMs, ours.ctimeMs) > (endedAt ?? 0)) return null;
  // Of a large file the ends alone don't tell: it must have been sent whole.
  if (size !== found?.metadata.size || (size > ENDS_BYTES && completedBytes < size)) return null;
  const [ends, endsThere] = await Promise.all([
    readEnds(localPieces(here), size),
    readEnds(server.piecesOf(there), size),
  ]);
  return ends.equals(endsThere) ? size : null;
}
