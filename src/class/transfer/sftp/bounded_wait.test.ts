import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { inTime } from './bounded_wait';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const SECOND = 1000;

test('a canceled piece ends after half a minute without an answer, and none before that or for an hour of sleep', async () => {
  const client = { answers: 0 };
  const cancel = new AbortController();
  const ended = vi.fn();
  inTime(new Promise(() => {}), client, { canceled: cancel.signal }).catch(({ code }) => ended(code));
  // For a transfer that isn't canceled, the wait lasts as long as the line stands.
  await vi.advanceTimersByTimeAsync(600 * SECOND);
  cancel.abort();
  await vi.advanceTimersByTimeAsync(20 * SECOND);
  // Every clock goes on while the machine sleeps, and timers that are due run once at its end.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 3600 * SECOND);
  await vi.advanceTimersByTimeAsync(5 * SECOND);
  client.answers += 1;
  await vi.advanceTimersByTimeAsync(30 * SECOND);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3 * SECOND);
  expect(ended).toHaveBeenCalledWith('SFTP_TRANSFER_TIMEOUT');
});
