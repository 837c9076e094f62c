/*
 * Simulates a line on a fake clock and checks that `SharedBandwidth` fills it without letting
 * bytes pile up. `carryOn` takes piece after piece; `freeAt` is the moment at which the simulated
 * line has sent all it was given, and the answer to a piece comes one `wayMs` later. After 30 s of
 * learning the counters are cleared, and another 30 s are measured. A second test pins the piece
 * size after one late answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SharedBandwidth } from './shared_bandwidth';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const SECOND = 1000;

interface Course {
  name: string;
  wayMs: number;
  bytesPerMs: number;
  least: number;
  lossEvery?: number;
  tunnelMs?: number;
}

test.each<Course>([
  { name: 'a satellite', wayMs: 600, bytesPerMs: 125, least: 0.9 },
  { name: 'two satellites', wayMs: 1200, bytesPerMs: 125, least: 0.9 },
  { name: 'a fast line across the world', wayMs: 300, bytesPerMs: 5000, least: 0.9 },
  { name: 'a slow line nearby', wayMs: 20, bytesPerMs: 100, least: 0.9 },
  // For each lost packet this line stands still for a second, which leaves 0.23 of its room.
  { name: 'a satellite after a tunnel', wayMs: 600, bytesPerMs: 125, least: 0.9, tunnelMs: 13 * SECOND },
  { name: 'a satellite in the rain', wayMs: 600, bytesPerMs: 1000, least: 0.2, lossEvery: 300_000 },
])('$name is filled, and nothing waits on it for long', async (given) => {
  const { wayMs, bytesPerMs, least, lossEvery = Number.POSITIVE_INFINITY, tunnelMs = 0 } = given;
  const bandwidth = new SharedBandwidth({ wayMs });
  let freeAt = 0;
  let untilLoss = lossEvery;
  let arrived = 0;
  let longestWait = 0;
  let isOver = false;
  const carryOn = async () => {
    while (!isOver) {
      const bytes = await bandwidth.take(100 * 1024 * 1024);
      const now = performance.now();
      // A piece starts when the line is free, or now if it stands idle: 16,384 bytes at 125
      // bytes/ms add 131 ms.
      freeAt = Math.max(freeAt, now) + bytes / bytesPerMs;
      longestWait = Math.max(longestWait, freeAt - now);
      untilLoss -= bytes;
      if (untilLoss <= 0) {
        untilLoss += lossEvery;
        freeAt += SECOND;
      }
      const ms = freeAt - now + wayMs;
      // Not awaited, so that several pieces are under way together; `take` holds the loop back
      // when there is no room.
      void bandwidth
        .carry(bytes, () => new Promise((answer) => setTimeout(answer, ms)))
        .then(() => {
          arrived += bytes;
        });
    }
  };
  void carryOn();
  // The program knows the line only after some answers.
  await vi.advanceTimersByTimeAsync(30 * SECOND);
  freeAt += tunnelMs;
  await vi.advanceTimersByTimeAsync(tunnelMs + 2 * wayMs);
  arrived = 0;
  longestWait = 0;
  await vi.advanceTimersByTimeAsync(30 * SECOND);
  isOver = true;
  expect(arrived / (30 * SECOND * bytesPerMs)).toBeGreaterThan(least);
  expect(longestWait).toBeLessThan((given.lossEvery ? 2.5 : 1.5) * SECOND);
});

test('a late answer after a rest, during which nothing was asked, makes no line a slow one', async () => {
  const bandwidth = new SharedBandwidth({ wayMs: 600 });
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  const first = await bandwidth.take(1e6);
  const carried = bandwidth.carry(first, () => new Promise((answer) => setTimeout(answer, 2 * SECOND)));
  await vi.advanceTimersByTimeAsync(2 * SECOND);
  await carried;
  // The first piece is 65,536 / 4 = 16,384 bytes. Its answer takes 2000 ms, more than 600 + 1000,
  // but only 2 s have passed since `take` set `lateSince`, so the room stays as it was.
  expect(await bandwidth.take(1e6)).toBe(first);
});
