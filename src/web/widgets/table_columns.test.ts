import { expect, test } from 'vitest';
import { lettersIn, type SortField, sortRows } from './table_columns';

const sorted = (values: unknown[], field: SortField, descending = false) =>
  sortRows(
    values.map((value) => ({ value })),
    { key: 'value', descending },
    field,
  ).map((row) => row.value);

test.each<[string, SortField, unknown[], unknown[]]>([
  [
    'text by its numbers and without case',
    {},
    ['web10', 'b', 'WEB9', 'A', undefined],
    [undefined, 'A', 'b', 'WEB9', 'web10'],
  ],
  [
    'numbers, the missing as 0',
    { type: 'number' },
    [5, 'x', -1, undefined, '12'],
    [-1, 'x', undefined, 5, '12'],
  ],
  [
    'dates, the unreadable as 1970',
    { type: 'date' },
    ['2026-01-02 10:00:00', 'soon', '1969-05-01', undefined, '2025-12-31'],
    ['1969-05-01', 'soon', undefined, '2025-12-31', '2026-01-02 10:00:00'],
  ],
])('sorts %s', (_, field, values, expected) => {
  expect(sorted(values, field)).toEqual(expected);
});

test('a value deep in the row counts, and a row without the way there as 0', () => {
  const rows = [
    { id: 1, attrs: { size: 3 } },
    { id: 2 },
    { id: 3, attrs: null },
    { id: 4, attrs: { size: 9 } },
  ];
  const field = { path: 'attrs.size', type: 'number' } as const;
  expect(sortRows(rows, { key: 'size', descending: true }, field).map((row) => row.id)).toEqual([4, 1, 2, 3]);
});

test('a column has room by its longest text, in which a Chinese sign counts as two letters', () => {
  const rows = [{ name: '数据库主机' }, { name: 'backup' }, { name: undefined }];
  const shares = ['name', 'user'].map((dataIndex) => lettersIn({ dataIndex, title: 'Account' }, rows));
  expect(shares).toEqual([14, 11]);
});
