/*
 * Checks on a fake clock when `SilenceLimit` gives up; with 10 s of allowed silence it looks once
 * a second.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SilenceLimit } from './silence_limit';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

// A word every 8 s resets the silent count before it reaches ten, so only the 120 s maximum ends
// that login.
test.each([
  { name: 'silence', wordEvery: Number.POSITIVE_INFINITY, endsAfter: 10 },
  { name: 'a slow answer each time', wordEvery: 8, endsAfter: 120 },
])('$name ends a login after $endsAfter s', async ({ wordEvery, endsAfter }) => {
  const end = vi.fn();
  let seconds = 0;
  new SilenceLimit(10_000, () => Math.floor(seconds / wordEvery), end);
  for (; seconds < endsAfter - 1; seconds++) await vi.advanceTimersByTimeAsync(1000);
  expect(end).not.toHaveBeenCalled();
  // Covers the deciding look and one more, which would call `end` twice if the timer still ran.
  await vi.advanceTimersByTimeAsync(2000);
  expect(end).toHaveBeenCalledOnce();
});

test('a person may think for an hour', async () => {
  const end = vi.fn();
  const limit = new SilenceLimit(10_000, () => 0, end);
  await vi.advanceTimersByTimeAsync(9000);
  limit.stop();
  await vi.advanceTimersByTimeAsync(3_600_000);
  // Resuming must reset the nine silent looks from before the stop, or the next one would be the
  // tenth.
  limit.resume();
  await vi.advanceTimersByTimeAsync(9000);
  expect(end).not.toHaveBeenCalled();
});
