/*
 * Follows one hanging change through cancel, time limit and late end, and tests at each stage
 * which other work gets a place.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { UnfinishedNativeRun } from '../commands/native_run';
import { FilePlaces } from './places';

afterEach(() => void vi.useRealTimers());

test('what hangs on a dead drive keeps its place and its file until its process has gone', async () => {
  vi.useFakeTimers();
  const places = new FilePlaces(2);
  const call = new AbortController();
  let end = () => {};
  const hanging = new Promise<void>((resolve) => {
    end = resolve;
  });
  // Caught right away, because the rejection comes while the timers advance, before `result` is
  // awaited.
  const result = places.work(call.signal, () => hanging, 'notes').catch((error: unknown) => error);
  const idle = async () => 'done';
  const busy = 'LOCAL_AGENT_LIMIT_EXCEEDED';
  // One of two places is still free, so the refusal comes from the key `notes`.
  await expect(places.work(call.signal, idle, 'notes')).rejects.toThrow(busy);

  call.abort();
  // Longer than the 15 seconds that a cancelled call is waited for.
  await vi.advanceTimersByTimeAsync(20_000);
  const error = await result;
  if (!(error instanceof UnfinishedNativeRun)) throw error;
  expect(error.code).toBe('LOCAL_AGENT_RESULT_UNKNOWN');
  const next = new AbortController();
  await expect(places.work(next.signal, idle, 'notes')).rejects.toThrow(busy);
  expect(await places.work(next.signal, idle, 'other')).toBe('done');

  end();
  await error.gone;
  expect(await places.work(next.signal, idle, 'notes')).toBe('done');
});
