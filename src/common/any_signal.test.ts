/*
 * Counts the abort listeners on the source signals to show that a combined signal takes the first
 * reason and lets go of its sources.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import { anySignal } from './any_signal';

test('the first signal counts, and none keeps a hook after that, or after the work', () => {
  const [one, two] = [new AbortController(), new AbortController()];
  const hooks = () => [one, two].map(({ signal }) => getEventListeners(signal, 'abort').length);
  {
    using unfired = anySignal(one.signal, undefined, two.signal);
    expect([unfired.aborted, ...hooks()]).toEqual([false, 1, 1]);
  }
  expect(hooks()).toEqual([0, 0]);

  const fired = anySignal(one.signal, two.signal);
  two.abort('second');
  // Firing `two` has already unhooked `one`, so this later abort can't replace the reason.
  one.abort('first');
  expect([fired.reason, ...hooks()]).toEqual(['second', 0, 0]);
  expect(anySignal(new AbortController().signal, one.signal).reason).toBe('first');
});
