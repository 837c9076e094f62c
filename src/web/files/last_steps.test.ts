/*
 * Pins which separators cut a path into parts, and that empty parts don't count.
 */
import { expect, test } from 'vitest';
import { lastSteps } from './last_steps';

test.each([
  ['/srv/back\\slash', 1, 'back\\slash'],
  ['/srv/site/', 1, 'site'],
  ['C:\\Users\\me\\notes.txt', 2, 'me/notes.txt'],
])('the end of %s: %d', (path, count, end) => {
  expect(lastSteps(path, count)).toBe(end);
});
