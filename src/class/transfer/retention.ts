/** How much the history remembers. */
import { isActive } from './state';
import type { TransferSource, TransferTask } from './types';

const MAX_ENDED = 500;
const KEPT_MS = 30 * 86_400_000;
/**
 * A record grows while its transfer runs. New work leaves room for that, or the end of a transfer could find
 * none: for each waiting or running one its numbers and its error, for a folder the file that was the reason, and for
 * all together their revisions.
 */
const GROWTH_BYTES = 200;
const FILE_BYTES = 800;
const SPARE_BYTES = 64 * 1024;

/** The oldest go first: `kept` begins with the newest, `outlived` is in the order given. */
export function sortOutEnded(ended: readonly TransferTask[]): {
  kept: TransferTask[];
  outlived: TransferTask[];
} {
  const since = Date.now() - KEPT_MS;
  const kept = ended
    .toSorted((a, b) => (b.endedAt ?? 0) - (a.endedAt ?? 0))
    .slice(0, MAX_ENDED)
    .filter((task) => lastMattered(task) >= since);
  if (kept.length === ended.length) return { kept, outlived: [] };
  const isKept = new Set(kept);
  return { kept, outlived: ended.filter((task) => !isKept.has(task)) };
}

/** What nobody could confirm counts from when it was given up. */
const lastMattered = (task: TransferTask) =>
  task.state === 'unknown' ? task.updatedAt : (task.endedAt ?? 0);

/** A source without tasks stays while it is new, or somebody is connected to it. */
export function sortOutSources(
  sources: readonly TransferSource[],
  connected: Iterable<string>,
  tasks: Iterable<TransferTask>,
): readonly TransferSource[] {
  const since = Date.now() - KEPT_MS;
  const old = sources.filter(({ createdAt }) => createdAt < since);
  const unused = new Set(old.map(({ sourceId }) => sourceId));
  for (const sourceId of connected) unused.delete(sourceId);
  if (unused.size === 0) return sources;
  for (const { sourceId } of tasks) {
    unused.delete(sourceId);
    if (unused.size === 0) return sources;
  }
  return sources.filter(({ sourceId }) => !unused.has(sourceId));
}

export function roomToGrow(tasks: readonly TransferTask[]): number {
  const active = tasks.filter(isActive);
  const folders = active.filter(({ isDirectory }) => isDirectory !== false);
  return SPARE_BYTES + GROWTH_BYTES * active.length + FILE_BYTES * folders.length;
}
