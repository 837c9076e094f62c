/*
 * Checks how an edited mode is applied to a file and split into digits.
 */
import { expect, test } from 'vitest';
import { modeFor, rightDigits, withRights } from './file_mode';

// With 1777 edited to 1755 the leading 1 is unchanged, so a file with 0644 keeps its own 0 and
// gets 0755. "79" is no octal mode and comes back as typed.
test('special bits stay each file’s own until four digits change them', () => {
  const cases = [
    { own: '2755', start: '755', edited: '750', gives: '2750' },
    { own: '0644', start: '1777', edited: '1755', gives: '0755' },
    { own: '0755', start: '755', edited: '2775', gives: '2775' },
    { own: '1777', start: '1777', edited: '0777', gives: '0777' },
    { own: '1777', start: '1777', edited: '777', gives: '1777' },
    { own: '2755', start: '755', edited: '79', gives: '79' },
  ];
  for (const { own, start, edited, gives } of cases) expect(modeFor(own, start, edited)).toBe(gives);
});

// Missing or invalid digits count as 0, and the first of four is skipped.
test('the digits that are typed and the boxes beside them say the same', () => {
  expect(['754', '2775', '7', '7z5', ''].map(rightDigits)).toEqual([
    [7, 5, 4],
    [7, 7, 5],
    [7, 0, 0],
    [7, 0, 5],
    [0, 0, 0],
  ]);
  expect([withRights('754', [6, 5, 4]), withRights('2775', [7, 7, 0])]).toEqual(['654', '2770']);
});
