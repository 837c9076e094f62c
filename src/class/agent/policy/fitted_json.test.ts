/*
 * Checks that shortened results stay within their limit in JSON characters, keep their form and
 * report correctly what was left out.
 */
import { expect, test } from 'vitest';
import { fitJson } from './fitted_json';

/**
 * The marker shows all three arguments of the callback, so that tests can check them.
 */
const shorten = (value: unknown, maxChars: number) =>
  fitJson(value, maxChars, (count, unit, before) => `<${count} ${unit} ${before.length}>`);

test('a long log keeps both of its ends in whole lines, and all that stands beside it', () => {
  const lines = Array.from({ length: 1000 }, (_, at) => `line "${at}" of a log`);
  const result = { ok: true, data: { exitCode: 3, stdout: lines.join('\n'), stderr: 'short' } };
  const fitted = shorten(result, 4000) as typeof result;
  const length = JSON.stringify(fitted).length;
  expect(length).toBeLessThanOrEqual(4000);
  expect(length).toBeGreaterThan(3500);
  expect(fitted).toMatchObject({ ok: true, data: { exitCode: 3, stderr: 'short' } });
  const shown = fitted.data.stdout.split('\n');
  // The marker's index is also the number of whole lines ahead of it.
  const gap = shown.findIndex((line) => line.startsWith('<'));
  expect(shown.slice(0, gap)).toEqual(lines.slice(0, gap));
  const after = shown.slice(gap + 1);
  expect(after).toEqual(lines.slice(-after.length));
  const missing = lines.length - gap - after.length;
  // The quotes counted here make up for the escaped line end that `before` has and this joined
  // text lacks.
  expect(shown[gap]).toBe(`<${missing} lines ${JSON.stringify(lines.slice(0, gap).join('\n')).length}>`);
  expect(shorten(result, 1_000_000)).toBe(result);
  // When a longer text is cut, the gap that the server had left in it is named apart: that part can't be read
  // any more.
  const lost = '[... 2000 lines left out ...]';
  const twice = String(shorten(lines.toSpliced(500, 0, lost).join('\n'), 4000)).split('\n');
  expect(twice.slice(twice.findIndex((line) => line.startsWith('<')))[1]).toBe(lost);
});

// In `b` a character takes 1.5 on average but a quote takes 2, so the first cut is too long and
// must shrink.
test.each<[what: string, value: unknown]>([
  ['a listing', { entries: Array.from({ length: 900 }, (_, at) => `-rw-r--r-- ${at}.html`) }],
  ['a few long texts', ['a'.repeat(5000), 'b'.repeat(5000), 'c'.repeat(5000)]],
  ['signs with escapes', { a: '\\'.repeat(9000), b: `${'x'.repeat(9000)}${'"'.repeat(9000)}` }],
  ['long lists in lists', [[1, 2, 3].map((one) => Array(2000).fill(one))]],
])('%s fits, and says what is missing', (_, value) => {
  const json = JSON.stringify(shorten(value, 3000));
  expect(json.length).toBeLessThanOrEqual(3000);
  expect(json).toMatch(/<\d+ (lines|items) \d+>/);
});
