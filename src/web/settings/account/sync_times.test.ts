/*
 * Checks that form values become the expected cron expression and read back unchanged, and that a
 * wrong value is marked in its own field. Both tables list only what differs from `FIRST_VALUES`,
 * so `D` with nothing chosen runs at 1:30.
 */
import { Cron } from 'croner';
import { expect, test } from 'vitest';
import { checkTimes, FIRST_VALUES, readTimes, type TimeType, writeTimes } from './sync_times';

test.each<[TimeType, Partial<typeof FIRST_VALUES>, string]>([
  ['D', {}, '30 1 * * *'],
  ['D', { hour: 0, minute: 0 }, '0 0 * * *'],
  ['H', { minute: 5 }, '5 * * * *'],
  ['NH', { hour: 6, minute: 15 }, '15 */6 * * *'],
  ['NM', { minute: 20 }, '*/20 * * * *'],
  ['W', { week: 7 }, '30 1 * * 7'],
  ['M', { day: 31, hour: 23, minute: 59 }, '59 23 31 * *'],
  ['ND', { day: 3, hour: 2, minute: 0 }, '0 2 */3 * *'],
])('%s at %o is %s, for the scheduler too, and reads back the same', (type, chosen, expression) => {
  const values = { ...FIRST_VALUES, ...chosen };
  expect(writeTimes(type, values)).toBe(expression);
  expect(new Cron(expression, { paused: true }).nextRun()).not.toBeNull();
  // An expression leaves out what its type doesn't use, so the first values fill the gaps: `5 * *
  // * *` gives back only the minute.
  expect({ ...FIRST_VALUES, ...readTimes(expression) }).toEqual(values);
});

// Checking ends at the first fault: day 32 with minute 60 marks only the day.
test.each<[TimeType, Partial<typeof FIRST_VALUES>, string[]]>([
  ['D', {}, []],
  ['M', { day: 32, minute: 60 }, ['day']],
  ['W', { hour: '', minute: '' }, ['hour']],
  ['NH', { hour: 0 }, ['hour']],
  ['D', { hour: 0, minute: 0 }, []],
  ['D', { minute: 1.5 }, ['minute']],
])('%s at %o has its faults in %o', (type, chosen, expected) => {
  const wrong = { day: false, hour: false, minute: false };
  expect(checkTimes(type, { ...FIRST_VALUES, ...chosen }, wrong)).toBe(expected.length === 0);
  expect(Object.entries(wrong).flatMap(([field, isWrong]) => (isWrong ? [field] : []))).toEqual(expected);
});
