import { expect, test } from 'vitest';
import { formatByteSize } from './format_byte_size';

test.each([
  [0, 1, '0 B'],
  [1023, 1, '1023.0 B'],
  [1024, 1, '1.0 KB'],
  [1536, 0, '2 KB'],
  [1024 ** 2 - 1, 1, '1024.0 KB'],
  [1024 ** 4, 1, '1.0 TB'],
  [1024 ** 5, 1, '1024.0 TB'],
])('%d bytes with %d decimals read %s', (bytes, decimals, text) => {
  expect(formatByteSize(bytes, decimals)).toBe(text);
});
