/*
 * Checks how a stored switch and interval become a keepalive period in milliseconds, where an
 * unusable interval counts as 60 seconds.
 */
import { expect, test } from 'vitest';
import { getSshKeepAliveIntervalMs, isSshKeepAliveInterval } from './keepalive';

test.each([
  [30, 30_000],
  ['30', 30_000],
  [' 45 ', 45_000],
  ['soon', 60_000],
  [' ', 60_000],
  [0, 60_000],
  [1.5, 60_000],
  [3600, 3_600_000],
  [3601, 60_000],
  [undefined, 60_000],
])('an interval stored as %j is %i ms', (stored, milliseconds) => {
  expect(getSshKeepAliveIntervalMs(1, stored)).toBe(milliseconds);
});

test('only the number 1 switches keepalive on, and only whole seconds are accepted', () => {
  expect([0, '1', true].map((enabled) => getSshKeepAliveIntervalMs(enabled, 30))).toEqual([0, 0, 0]);
  // The text '60' fails here, while '30' passes above, because only the getter converts text
  // before this check.
  expect([1, 3600, 0, 3601, 2.5, '60'].map(isSshKeepAliveInterval)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
});
