import { setTimeout as rest } from 'node:timers/promises';

/**
 * How long a slice may take. A key typed in a terminal passes through the main process several times, and may
 * have to wait for a slice each time.
 */
const SLICE_MS = 0.5;
const REST_MS = 2;

/**
 * Calls `step` again and again, in short slices with pauses for all other work. Each call does a little, and
 * returns whether more is left. The next slice waits for `untilReady`.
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

/** Runs `work` for thousands of items without holding up other work. */
export async function eachInSlices<T>(items: Iterable<T>, work: (item: T) => void): Promise<void> {
  const left = items[Symbol.iterator]();
  await inSlices(() => {
    const next = left.next();
    if (!next.done) work(next.value);
    return !next.done;
  });
}
