import { stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import type { RemoteFiles } from '../server/remote_files';
import type { TransferTask } from './types';
import { ENDS_BYTES, localPieces, readEnds, remotePieces } from './watch_source';

/**
 * The size of a file that stands at its target already: the line may have been lost after its last byte, and before the
 * answer to that. Null where the two differ.
 */
export async function sizeIfArrived(
  { direction, sourcePath, targetPath, completedBytes }: TransferTask,
  files: RemoteFiles,
): Promise<number | null> {
  const [here, there] = direction === 'upload' ? [sourcePath, targetPath] : [targetPath, sourcePath];
  const [{ size }, { size: sizeThere }] = await Promise.all([stat(systemPath(here)), files.stat(there)]);
  // Of a large file the ends alone don't tell: it must have been sent whole.
  if (size !== sizeThere || (size > ENDS_BYTES && completedBytes < size)) return null;
  const [ends, endsThere] = await Promise.all([
    readEnds(localPieces(here), size),
    readEnds(remotePieces(files, there), size),
  ]);
  return ends.equals(endsThere) ? size : null;
}
