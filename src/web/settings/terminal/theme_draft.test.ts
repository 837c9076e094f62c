/*
 * Checks naming of a person's own terminal themes and the contrast calculation, with plain data
 * and no page.
 */
import { expect, test, vi } from 'vitest';
import type { CustomTerminalTheme } from '../../../rules/terminal_theme';
import { contrastRatio, freeName, nameError } from './theme_draft';

vi.mock('../../locales', () => ({ t: (path: string) => path.split('.').at(-1) }));

const named = (...names: string[]) => names.map((name) => ({ name }) as CustomTerminalTheme);

test('a new theme gets the first free name, whatever its letters', () => {
  expect(freeName('Mine', [])).toBe('Mine');
  expect(freeName('Mine', named('mine', 'MINE 2', 'Mine 4'))).toBe('Mine 3');
  const long = 'x'.repeat(50);
  // The cut to 40 letters is taken, so two more letters make room for " 2": 38 + 2 = 40.
  expect(freeName(long, named('x'.repeat(40)))).toBe(`${'x'.repeat(38)} 2`);
});

test.each([
  ['  Work  ', 'duplicateName'],
  ['  Home  ', ''],
  ['   ', 'invalidName'],
  ['x'.repeat(41), 'invalidName'],
  ['a\tb', 'invalidName'],
  ['a\u0085b', 'invalidName'],
])('the name %j: %s', (name, error) => {
  expect(nameError(name, named('work'))).toBe(error);
});

test('contrast runs from 1 to 21', () => {
  expect(contrastRatio('#ffffff', '#000000')).toBeCloseTo(21);
  expect(contrastRatio('#777777', '#FFFFFF')).toBeCloseTo(4.48, 2);
  expect(contrastRatio('#12345', '#FFFFFF')).toBe(1);
});
