/*
 * Holds an unanswered piece on a line and moves fake time on, to tell a silent server from a
 * machine that slept. The error code lands in `ended`, so the test can look at any moment whether
 * the piece has failed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Line } from './line';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const SECOND = 1000;

async function carryWithoutAnswer(line: Line) {
  const ended = vi.fn();
  line.carry(await line.take(1), () => new Promise(() => {})).catch(({ code }) => ended(code));
  return ended;
}

test('half a minute without an answer ends a piece, an hour of sleep does not', async () => {
  const line = new Line();
  const ended = await carryWithoutAnswer(line);
  await vi.advanceTimersByTimeAsync(20 * SECOND);
  // Every clock goes on while the machine sleeps, and timers that are due run once at its end.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 3600 * SECOND);
  await vi.advanceTimersByTimeAsync(5 * SECOND);
  line.heard();
  await vi.advanceTimersByTimeAsync(30 * SECOND);
  expect(ended).not.toHaveBeenCalled();
  // The silence since `heard()` now comes to 33 seconds, past the half minute.
  await vi.advanceTimersByTimeAsync(3 * SECOND);
  expect(ended).toHaveBeenCalledWith('SFTP_TRANSFER_TIMEOUT');
});
