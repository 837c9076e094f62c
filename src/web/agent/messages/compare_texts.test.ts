/*
 * Checks compareTexts in a flat form, where each shown line is one entry and a run that is left
 * out is just its number of lines.
 */
import { expect, test } from 'vitest';
import { compareTexts } from './compare_texts';

const shown = (before: string, after: string) =>
  compareTexts(before, after)
    .map((part) => (part.kind === 'left out' ? `${part.lines}` : part.text))
    .join('\n')
    .split('\n');

test('a change in the middle of a long text shows only the lines that change', () => {
  const cases: [before: string, after: string, lines: string[]][] = [
    ['', 'a', ['+ a']],
    ['a\n\nb', 'a\nb', ['  a', '- ', '  b']],
    ['a\nb\nc\nd\ne', 'a\nB\nc\nD\ne', ['  a', '- b', '+ B', '  c', '- d', '+ D', '  e']],
    ['a\nb', 'b\na', ['- a', '  b', '+ a']],
  ];
  for (const [before, after, lines] of cases) expect(shown(before, after)).toEqual(lines);
  const long = Array.from({ length: 2000 }, (_, at) => `${at}`).join('\n');
  // Three lines stay next to each change, so 2000 - 3 - 3 = 1994 are left out.
  const around = ['  0', '  1', '  2', '1994', '  1997', '  1998', '  1999'];
  expect(shown(`x\n${long}\ny`, `X\n${long}\nY`)).toEqual(['- x', '+ X', ...around, '- y', '+ Y']);
  // The added line break makes one more, empty line; only the three lines before it stay.
  expect(shown(long, `${long}\n`)).toEqual(['1997', ...around.slice(-3), '+ ']);
  expect(shown(long, long)).toEqual(['2000']);
});
