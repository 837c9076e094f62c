import { setTimeout as rest } from 'node:timers/promises';

/** A key typed in a terminal passes the main process several times, and may wait for a slice each time. */
const SLICE_MS = 0.5;
const REST_MS = 2;

/**
 * Calls `step`, which does a little and says whether more is left, and lets everybody else have a turn in between.
 * `untilReady` may hold up the next slice.
 */
export async function inSlices(step: () => boolean, untilReady?: () => Promise<void>): Promise<void> {
  for (;;) {
    await untilReady?.();
    const end = performance.now() + SLICE_MS;
    do {
      if (!step()) return;
    } while (performance.now() < end);
    await rest(REST_MS);
  }
}

/** Does something to each of thousands. */
export async function eachInSlices<T>(items: Iterable<T>, work: (item: T) => void): Promise<void> {
  const left = items[Symbol.iterator]();
  await inSlices(() => {
    const next = left.next();
    if (!next.done) work(next.value);
    return !next.done;
  });
}
