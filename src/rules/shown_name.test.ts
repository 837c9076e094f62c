/*
 * Checks that names holding bytes of an older encoding become readable by language, while their
 * UTF-8 parts survive.
 */
import { expect, test } from 'vitest';
import { textOfBytes } from '../common/byte_names';
import type { Locale } from './settings';
import { shownName } from './shown_name';

// In `636166e9` the last byte starts an unfinished gb18030 character, so decoding fails and
// windows-1252 gives é.
test.each<[bytes: string, language: Locale, shown: string]>([
  ['d6d0cec4', 'zh-CN', '中文'],
  // The first two characters also hold bytes that are letters in UTF-8.
  ['c4bfc2bcd6d02e747874', 'zh-CN', '目录中.txt'],
  ['b35ca55c', 'zh-HK', '許功'],
  ['636166e9', 'en-US', 'café'],
  ['636166e9', 'zh-CN', 'café'],
  ['2fe4b8ade696872fd6d00a2fe4b8ad', 'zh-CN', '/中文/中\n/中'],
  ['e4b8ade696875ce9', 'en-US', '中文\\é'],
])('the name of the bytes %s is read in %s as %s', (bytes, language, shown) => {
  expect(shownName(textOfBytes(Buffer.from(bytes, 'hex')), language)).toBe(shown);
});
