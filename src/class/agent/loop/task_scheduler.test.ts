/*
 * Checks the scheduler with work whose end the tests control: the order of results, the limit on
 * parallel work, and what still happens after a failure or a stop.
 */
import { expect, test } from 'vitest';
import { BoundedTaskScheduler } from './task_scheduler';

test('results come in the order of the inputs, and never more are under way than allowed', async () => {
  const ends: (() => void)[] = [];
  let underWay = 0;
  const run = new BoundedTaskScheduler(2).run([1, 2, 3, 4, 5], async (input, position) => {
    expect(++underWay).toBeLessThanOrEqual(2);
    await new Promise<void>((resolve) => ends.push(resolve));
    underWay--;
    return `${position}:${input}`;
  });
  // The latest to begin is always the first to end.
  while (ends.length > 0) {
    // Ending one piece lets its worker take the next input. The `setImmediate` gives it time to
    // add its new entry to `ends` before the loop looks at the length again.
    ends.pop()?.();
    await new Promise(setImmediate);
  }
  expect(await run).toEqual(['0:1', '1:2', '2:3', '3:4', '4:5']);
});

test('after a failure the others are still carried out before it is told', async () => {
  const done: number[] = [];
  const work = async (input: number) => {
    if (input < 2) throw new Error(`failed ${input}`);
    await new Promise(setImmediate);
    done.push(input);
  };
  // Inputs 0 and 1 each end a worker, and the third worker carries out 2, 3 and 4 alone. The error
  // told is that of the first worker, not of the first to fail in time.
  await expect(new BoundedTaskScheduler(3).run([0, 1, 2, 3, 4], work)).rejects.toThrow('failed 0');
  expect(done).toEqual([2, 3, 4]);
  // With a single worker the failure at 0 leaves nobody to take 5, so `done` stays as it was.
  await expect(new BoundedTaskScheduler(1).run([0, 5], work)).rejects.toThrow('failed 0');
  expect(done).toEqual([2, 3, 4]);
});

test('after a stop nothing more begins', async () => {
  const stop = new AbortController();
  const begun: number[] = [];
  const scheduler = new BoundedTaskScheduler(1);
  const work = async (input: number) => {
    begun.push(input);
    stop.abort();
  };
  await expect(scheduler.run([1, 2], work, stop.signal)).rejects.toMatchObject({
    name: 'AbortError',
    message: 'Agent 调度已取消',
  });
  expect(begun).toEqual([1]);
  // An empty list starts no worker, so the stopped signal is never looked at.
  expect(await scheduler.run([], work, stop.signal)).toEqual([]);
});

test.each([0, 33, 1.5])('%s at once is refused', (concurrency) => {
  expect(() => new BoundedTaskScheduler(concurrency)).toThrow('并发数必须是 1 到 32 之间的整数');
});
