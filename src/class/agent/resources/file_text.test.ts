/*
 * Checks where a UTF-8 page ends and which bytes are refused, with pages written in hexadecimal.
 */
import { expect, test } from 'vitest';
import { decodeUtf8Page } from './file_text';

// In the fourth row the mark's three bytes count as progress, so empty content is accepted.
test.each<[string, string, number]>([
  ['', '', 0],
  ['4100', 'A\0', 2],
  ['efbbbf41', 'A', 4],
  ['efbbbfe4', '', 3],
  ['41efbbbf', 'A\ufeff', 4],
  ['41e4b8', 'A', 1],
  ['41f09f98', 'A', 1],
  ['e4b8ade4', '中', 3],
])('the page %s is read up to its last whole character', (hex, content, bytesConsumed) => {
  expect(decodeUtf8Page(Buffer.from(hex, 'hex'))).toEqual({ content, bytesConsumed });
});

// The last row would consume nothing, so the next page could never advance.
test.each([
  ['a wrong byte', 'c328'],
  ['a wrong byte before a cut character', 'c328e4b8'],
  ['a cut character that no byte could complete', '41e080'],
  ['half a pair', '41eda0'],
  ['the end of a character alone', '41b8'],
  ['only the beginning of a character', 'e4b8'],
])('a page with %s is refused', (_, hex) => {
  expect(() => decodeUtf8Page(Buffer.from(hex, 'hex'))).toThrow('远程文件不是文本');
});
