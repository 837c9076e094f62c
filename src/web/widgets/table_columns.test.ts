/*
 * Checks the order of sorted rows and the room that a column's texts ask for.
 */
import { expect, test } from 'vitest';
import { lettersIn, sortRows } from './table_columns';

test.each<[string, boolean, unknown[], unknown[]]>([
  [
    'text by its numbers and without case',
    false,
    ['web10', 'b', 'WEB9', 'A', undefined],
    [undefined, 'A', 'b', 'WEB9', 'web10'],
  ],
  ['numbers, the missing as 0', true, [5, 'x', -1, undefined, '12'], [-1, 'x', undefined, 5, '12']],
])('sorts %s', (_, isNumber, values, expected) => {
  const rows = values.map((value) => ({ value }));
  const sorted = (descending: boolean) =>
    sortRows(rows, { key: 'value', descending }, isNumber).map((row) => row.value);
  expect(sorted(false)).toEqual(expected);
  // Equal values keep their input order in both directions, so descending isn't always the exact
  // reverse.
  expect(sorted(true)[0]).toBe(expected.at(-1));
});

test('a column has room by its longest text, in which a Chinese sign counts as two letters', () => {
  const rows = [{ name: '数据库主机' }, { name: 'backup' }, { name: undefined }];
  const shares = ['name', 'user'].map((dataIndex) => lettersIn({ dataIndex, title: 'Account' }, rows));
  // Five signs count as 10, plus 4 around them, is 14. No row has `user`, so the title's 7 letters
  // give 11.
  expect(shares).toEqual([14, 11]);
});
