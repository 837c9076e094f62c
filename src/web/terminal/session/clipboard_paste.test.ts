import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PasteGate } from './clipboard_paste';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('window', globalThis);
});
afterEach(() => vi.useRealTimers());

test('a burst of requests pastes once, and another one too soon after it not at all', async () => {
  const paste = vi.fn(async () => true);
  const gate = new PasteGate(paste);
  const burst: Promise<boolean>[] = [];
  for (let request = 0; request < 3; request++) {
    burst.push(gate.request());
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(paste).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20);
  expect(await Promise.all(burst)).toEqual([true, true, true]);

  const soon = gate.request();
  await vi.advanceTimersByTimeAsync(120);
  expect(await soon).toBe(false);
  await vi.advanceTimersByTimeAsync(500);
  const later = gate.request();
  await vi.advanceTimersByTimeAsync(120);
  expect(await later).toBe(true);
  expect(paste).toHaveBeenCalledTimes(2);

  const given = gate.request();
  gate.cancel();
  expect(await given).toBe(false);
});
