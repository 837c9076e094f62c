import { expect, test } from 'vitest';
import { compareTexts } from './compare_texts';

const shown = (before: string, after: string) =>
  compareTexts(before, after)
    .map(({ text }) => text)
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
  expect(shown(`x\n${long}\ny`, `X\n${long}\nY`)).toHaveLength(4004);
});
