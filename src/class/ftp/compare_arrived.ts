import { localPieces } from '../storage/watch_source';
import type { FtpCommands } from './commands';
import { COPIED_BYTES } from './store_file';

/**
 * Tells a file that was cut off on its way to the server from one that somebody has changed there since.
 * `size` is how much of the `source` was to arrive; the source may have changed here meanwhile.
 */
export async function compareArrived(
  commands: FtpCommands,
  path: string,
  size: number,
  source: string | undefined,
): Promise<'whole' | 'part' | 'other'> {
  const arrived = await commands.size(path);
  if (arrived >= size) return 'whole';
  if (arrived > COPIED_BYTES) return 'other';
  const there = await commands.read(path, COPIED_BYTES, '');
  const here = source ? await localPieces(source)(0, arrived + 1).catch(() => undefined) : undefined;
  // The source has become shorter, and was sent once more.
  if (here?.equals(there)) return 'whole';
  const isBeginning = arrived === 0 || here?.subarray(0, arrived).equals(there);
  // A file that has grown since is on its way from somebody else.
  return isBeginning && there.length === arrived ? 'part' : 'other';
}
