/** How much the history of uploads and downloads remembers. */
import { TransferError } from '../../common/transfer_error';
import { LEFT_OUT_BYTES } from './left_out';
import { isActive, MAX_SOURCES } from './state';
import type { TransferSource, TransferTask } from './types';

/**
 * So many completed and canceled transfers are remembered. Those that ended badly all stay, so that they can be sent
 * again.
 */
export const MAX_SETTLED = 500;
export const KEPT_MS = 30 * 86_400_000;
/**
 * A record grows while its transfer runs. New work leaves room for that, or the end of a transfer could find
 * none: for each waiting or running one its numbers and its error, for a folder the file that was the reason
 * or the files that were left out, and for all together their revisions.
 */
const GROWTH_BYTES = 200;
const FOLDER_BYTES = LEFT_OUT_BYTES + 100;
const SPARE_BYTES = 64 * 1024;

/**
 * Leaves out sources that nobody needs. One without tasks stays while it is new, or somebody is connected to
 * it.
 */
export function tidySources(
  sources: readonly TransferSource[],
  connected: Iterable<string>,
  tasks: Iterable<TransferTask>,
): readonly TransferSource[] {
  const unused = unusedSources(sources, connected, tasks);
  const kept = unused.size > 0 ? sources.filter(({ sourceId }) => !unused.has(sourceId)) : sources;
  if (kept.length > MAX_SOURCES) throw new TransferError('SFTP_TRANSFER_LIMIT');
  return kept;
}

function unusedSources(
  sources: readonly TransferSource[],
  connected: Iterable<string>,
  tasks: Iterable<TransferTask>,
): ReadonlySet<string> {
  const since = Date.now() - KEPT_MS;
  const old = sources.filter(({ createdAt }) => createdAt < since);
  const unused = new Set(old.map(({ sourceId }) => sourceId));
  for (const sourceId of connected) unused.delete(sourceId);
  if (unused.size === 0) return unused;
  for (const { sourceId } of tasks) {
    unused.delete(sourceId);
    // Once no source is unused, the rest of perhaps thousands of tasks changes nothing.
    if (unused.size === 0) break;
  }
  return unused;
}

export function roomToGrow(tasks: Iterable<TransferTask>): number {
  const active = [...tasks].filter(isActive);
  const folders = active.filter(({ isDirectory }) => isDirectory !== false);
  return SPARE_BYTES + GROWTH_BYTES * active.length + FOLDER_BYTES * folders.length;
}
