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
    while (performance.now() < end) if (!step()) return;
    await rest(REST_MS);
  }
}
