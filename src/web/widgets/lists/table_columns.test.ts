/*
 * Checks `lettersIn` against mixed scripts and missing fields.
 */
import { expect, test } from 'vitest';
import { lettersIn } from './table_columns';

test('a column has room by its longest text, in which a Chinese sign counts as two letters', () => {
  const rows = [{ name: '数据库主机' }, { name: 'backup' }, { name: undefined }];
  const shares = ['name', 'user'].map((dataIndex) => lettersIn({ dataIndex, title: 'Account' }, rows));
  // Five signs give 10 + 4; without any `user` field, the title gives 7 + 4.
  expect(shares).toEqual([14, 11]);
});
