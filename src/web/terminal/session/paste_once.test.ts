/*
 * Drives `PasteOnce` on a fake clock with a stubbed paste, checking both how often it pastes and
 * what each request is answered.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PasteOnce } from './paste_once';

beforeEach(() => {
  vi.useFakeTimers();
  // `PasteOnce` calls `window.setTimeout`, which must be the faked timer.
  vi.stubGlobal('window', globalThis);
});
afterEach(() => vi.useRealTimers());

test('a burst of requests pastes once, and one too soon after it only behind something else', async () => {
  const paste = vi.fn(async () => true);
  const pastes = new PasteOnce(paste);
  const burst: Promise<boolean>[] = [];
  for (let request = 0; request < 3; request++) {
    burst.push(pastes.request());
    await vi.advanceTimersByTimeAsync(100);
  }
  // Requests at 0, 100 and 200 ms each restart the 120 ms wait, so at 300 ms nothing is pasted
  // until 320.
  expect(paste).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(20);
  expect(await Promise.all(burst)).toEqual([true, true, true]);
  expect(paste).toHaveBeenCalledOnce();

  // Settles 120 ms after the last paste, within the 500 ms pause.
  const soon = pastes.request();
  await vi.advanceTimersByTimeAsync(120);
  expect(await soon).toBe(false);
  pastes.end();
  const next = [pastes.request('given')];
  // Pastes at once and detaches that paste, so the next request isn't answered by it.
  pastes.end();
  next.push(pastes.request());
  pastes.end();
  expect(await Promise.all(next)).toEqual([true, true]);
  expect(paste.mock.calls).toEqual([[undefined], ['given'], [undefined]]);

  const given = pastes.request();
  pastes.cancel();
  expect(await given).toBe(false);
});
