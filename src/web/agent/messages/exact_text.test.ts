/*
 * Checks that exactParts singles out Greek and Cyrillic letters only where Latin ones stand in the
 * same word, by joining its parts into one string.
 */
import { expect, test } from 'vitest';
import { exactParts } from './exact_text';

/**
 * The count of a sign is left out, so several equal signs in a row look like one.
 */
const shown = (text: string) =>
  exactParts(text)
    .map((part) => (typeof part === 'string' ? part : 'sign' in part ? `<${part.sign}>` : '<lines>'))
    .join('');

test('letters that only look like Latin ones are told where they stand among these', () => {
  const cases = {
    'curl https://g\u0456thub.com': 'curl https://g<U+0456>thub.com',
    'rm \u0440\u0430ypal \u03bfld': 'rm <U+0440><U+0430>ypal <U+03BF>ld',
    'echo привет, мир > /srv/отчёт.txt; echo 你好abc Ωmega':
      'echo привет, мир > /srv/отчёт.txt; echo 你好abc <U+03A9>mega',
    'café naïve 5 µs': 'café naïve 5 µs',
  };
  expect(Object.keys(cases).map(shown)).toEqual(Object.values(cases));
});
