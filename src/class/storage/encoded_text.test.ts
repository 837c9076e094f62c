/*
 * Reads bytes as text and writes the text again, which must give the same bytes; a text that would
 * not survive this is marked read-only or refused. For bytes that aren't UTF-8 the guess depends
 * on the language in force, which the tests share. The first test sets it for each row, and the
 * others rely on the simplified Chinese put back after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { speak } from '../../common/say';
import type { Locale } from '../../rules/settings';
import type { TextEncoding } from '../../types/text_encoding';
import { decodeText, encodeText } from './encoded_text';

afterEach(() => speak('zh-CN'));

const latin = (text: string) => Buffer.from(text, 'latin1');
const hex = (digits: string) => Buffer.from(digits.replaceAll(' ', ''), 'hex');

// Both long rows start with one ASCII byte, so that the first piece of 131072 bytes cuts a
// character: the 131071 bytes behind it divide by neither four nor two.
test.each<[what: string, language: Locale, bytes: Buffer, text: string, encoding: TextEncoding]>([
  ['UTF-8, whatever the language', 'zh-HK', Buffer.from('中文'), '中文', 'utf-8'],
  ['GBK in simplified Chinese', 'zh-CN', hex('d6d0 cec4'), '中文', 'gb18030'],
  [
    'GBK that looks like UTF-8 for the most part',
    'zh-CN',
    hex('d3aad2b5cab1bce4a3ba'),
    '营业时间：',
    'gb18030',
  ],
  [
    'a page in what it says it is',
    'zh-CN',
    latin('<meta charset=latin1>\xd6l'),
    '<meta charset=latin1>Öl',
    'windows-1252',
  ],
  ['four bytes a character', 'zh-CN', hex('9439fc36'), '😀', 'gb18030'],
  ['Big5 in traditional Chinese', 'zh-HK', hex('a4a4 a4e5'), '中文', 'big5'],
  ['Windows-1252 in English', 'en-US', hex('4dfc6c6c657220 80'), 'Müller €', 'windows-1252'],
  ['a marked UTF-16', 'en-US', hex('fffe 2d4e'), '\ufeff中', 'utf-16le'],
  // In these encodings the second byte of a character is often a backslash or a letter, and a piece may end
  // before it.
  ['UTF-8 with a pair across two pieces', 'zh-CN', Buffer.from(`a${'😀'.repeat(100_000)}`), '', 'utf-8'],
  ['a long one', 'zh-HK', Buffer.concat([hex('61'), Buffer.alloc(400_000, hex('b35c'))]), '', 'big5'],
])('%s is read, and written back byte for byte', async (_, language, bytes, text, encoding) => {
  speak(language);
  const read = await decodeText(bytes);
  // An empty text in a row spreads to nothing, so the long texts aren't compared here.
  expect(read).toMatchObject({ encoding, readOnly: false, ...(text && { text }) });
  expect((await encodeText(read.text, encoding)).equals(bytes)).toBe(true);
});

test('what is no text in an encoding can be read in another one, and is never saved in the first', async () => {
  const bytes = hex('636166e920');
  expect(await decodeText(bytes)).toMatchObject({ encoding: 'gb18030', readOnly: true });
  expect(await decodeText(bytes, 'windows-1252')).toMatchObject({ text: 'café ', readOnly: false });
  expect(await decodeText(bytes, 'utf-8')).toMatchObject({ text: 'caf\ufffd ', readOnly: true });
  // Two bytes of a three-byte character end the log. That alone must not make the rest be read as
  // GB18030.
  const log = Buffer.concat([Buffer.from('启动失败'), hex('e4b8')]);
  expect(await decodeText(log)).toMatchObject({ text: '启动失败\ufffd', encoding: 'utf-8', readOnly: true });
});

// The first text fails only in its second piece, and the second has a real question mark ahead of
// the one that stands in for the emoji.
test.each<[encoding: TextEncoding, text: string, character: string]>([
  ['big5', `${'許'.repeat(200_000)}这`, '这'],
  ['windows-1252', 'Müller?😀', '😀'],
  ['utf-8', 'a\ud800', '\ud800'],
])('a text for %s is refused for the character that it lacks', async (encoding, text, character) => {
  await expect(encodeText(text, encoding)).rejects.toThrow(`没有“${character}”`);
});
