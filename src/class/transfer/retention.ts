/** How much the history remembers. */
import { LEFT_OUT_BYTES } from './left_out';
import { isActive } from './state';
import type { TransferSource, TransferTask } from './types';

/** Of those that need nobody any more. What ended badly stays, so that it can be sent again. */
const MAX_SETTLED = 500;
const KEPT_MS = 30 * 86_400_000;
/**
 * A record grows while its transfer runs. New work leaves room for that, or the end of a transfer could find
 * none: for each waiting or running one its numbers and its error, for a folder the file that was the reason or
 * what was left out, and for all together their revisions.
 */
const GROWTH_BYTES = 200;
const FOLDER_BYTES = LEFT_OUT_BYTES + 100;
const SPARE_BYTES = 64 * 1024;

const isSettled = ({ state }: TransferTask) => state === 'completed' || state === 'canceled';
const newestFirst = (a: TransferTask, b: TransferTask) => (b.endedAt ?? 0) - (a.endedAt ?? 0);

/** Those that have served their time, in the order given. */
export function outlivedOf(ended: readonly TransferTask[]): TransferTask[] {
  const since = Date.now() - KEPT_MS;
  const settled = ended.filter(isSettled);
  const surplus = new Set(
    settled.length > MAX_SETTLED ? settled.sort(newestFirst).slice(MAX_SETTLED) : undefined,
  );
  return ended.filter((task) => lastMattered(task) < since || surplus.has(task));
}

/** What goes last stands first: whatever ended badly, then the others, each from the newest on. */
export const byWorth = (ended: readonly TransferTask[]): TransferTask[] =>
  ended.toSorted((a, b) => Number(isSettled(a)) - Number(isSettled(b)) || newestFirst(a, b));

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
  return SPARE_BYTES + GROWTH_BYTES * active.length + FOLDER_BYTES * folders.length;
}
