/*
 * Takes one gate through a burst, a request within the pause, a later one and a cancelled one, on
 * faked time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PasteGate } from './clipboard_paste';

beforeEach(() => {
  vi.useFakeTimers();
  // The gate calls `window.setTimeout`, which must be the faked timer.
  vi.stubGlobal('window', globalThis);
});
afterEach(() => vi.useRealTimers());

test('a burst of requests pastes once, and another one too soon after it not at all', async () => {
  const read = vi.fn(async () => 'text');
  const insert = vi.fn();
  const settled = vi.fn();
  const gate = new PasteGate({ read, insert, settled });
  const burst: Promise<boolean>[] = [];
  for (let request = 0; request < 3; request++) {
    burst.push(gate.request());
    await vi.advanceTimersByTimeAsync(100);
  }
  // Requests at 0, 100 and 200 each restart the 120 ms; it is now 300, and the read is due at 320.
  expect(read).not.toHaveBeenCalled();
  expect([gate.isPending(), settled.mock.calls.length]).toEqual([true, 0]);
  await vi.advanceTimersByTimeAsync(20);
  expect(await Promise.all(burst)).toEqual([true, true, true]);
  expect([gate.isPending(), settled.mock.calls.length]).toEqual([false, 1]);

  const soon = gate.request();
  await vi.advanceTimersByTimeAsync(120);
  expect(await soon).toBe(false);
  await vi.advanceTimersByTimeAsync(500);
  // The refusal at 440 didn't restart the pause: this one runs at 1060, 740 after the paste.
  const later = gate.request();
  await vi.advanceTimersByTimeAsync(120);
  expect(await later).toBe(true);
  expect(insert.mock.calls).toEqual([['text'], ['text']]);

  const given = gate.request();
  // This answers the waiting request itself, so no time has to pass.
  gate.cancel();
  expect(await given).toBe(false);
});
