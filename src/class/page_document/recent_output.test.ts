/*
 * Floods a `RecentOutput` far past what it keeps and checks the switched modes, the cut and the
 * end.
 */
import { expect, test } from 'vitest';
import { RecentOutput } from './recent_output';

test('a flood leaves its last lines, whole, and what its program had switched before them', () => {
  const recent = new RecentOutput();
  recent.add('\x1b[?1049h\x1b[?25l\x1b[?2004h');
  recent.add('\x1b[?2004l');
  for (let line = 0; line < 100_000; line++) recent.add(`line ${line}\r\n`);
  const text = recent.read();
  expect(text.length).toBeLessThan(300_000);
  expect(text.split('line')[0]).toBe('\x1b[?1049h\x1b[?25l\x1b[?2004l');
  // The first l ends the last mode sequence, so a whole line follows it directly.
  expect(text).toMatch(/lline \d+\r\n/);
  expect(text.endsWith('line 99998\r\nline 99999\r\n')).toBe(true);
});
