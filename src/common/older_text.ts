/**
 * Texts from before UTF-8. Their bytes don't tell the encoding, since nearly all of them are a text in each: what the text
 * says of itself, the person's language and the words that somebody looks for do.
 */
import iconv from 'iconv-lite';
import { OLDER_ENCODINGS } from '../rules/older_encodings';
import type { Locale } from '../rules/settings';
import type { TextEncoding } from '../types/text_encoding';

/** As web pages, style sheets and XML have it. */
const DECLARATION = /(?:<meta\s[^>]*\bcharset\s*=|<\?xml\s[^>]*\bencoding\s*=|@charset)\s*["']?([\w-]+)/i;
/** Browsers look for it no further. */
const DECLARED_WITHIN = 1024;
export const OLDER_TEXT_ENCODINGS = ['windows-1252', 'gb18030', 'big5'] as const;

/** The most likely first. */
export function olderEncodings(bytes: Buffer, language: Locale): TextEncoding[] {
  const declared = declaredEncoding(bytes);
  return [...new Set([...(declared ? [declared] : []), OLDER_ENCODINGS[language], ...OLDER_TEXT_ENCODINGS])];
}

/** Where it is an older one. */
export function declaredEncoding(bytes: Buffer): TextEncoding | undefined {
  const [, name = ''] = DECLARATION.exec(bytes.toString('latin1', 0, DECLARED_WITHIN)) ?? [];
  try {
    const known = new TextDecoder(name).encoding.replace('gbk', 'gb18030');
    return OLDER_TEXT_ENCODINGS.find((encoding) => encoding === known);
  } catch {
    // Nobody knows that name.
    return undefined;
  }
}

/** So many characters tell. */
const SAMPLE = 64 * 1024;

/** Chinese, the letters of western Europe, and signs. */
const FAMILIAR = /[\u00a0-\u017f\u2000-\ufffc\u{10000}-\u{10ffff}]/gu;

/**
 * A log with a few broken characters is still no text in an older encoding, which would break all others, too. Chinese in
 * GBK often looks like rare letters of UTF-8 with some broken ones between them.
 */
export function isUtf8Mostly(text: string): boolean {
  const start = text.search(/\P{ASCII}/u);
  const sample = text.slice(start, start + SAMPLE);
  const count = (kind: RegExp) => sample.match(kind)?.length ?? 0;
  const [familiar, broken] = [count(FAMILIAR), count(/\ufffd/g)];
  const rare = count(/\P{ASCII}/gu) - familiar - broken;
  return familiar > 2 * (broken + rare) || familiar + rare > 50 * broken;
}

/**
 * For whoever only looks for something, and writes nothing back: in the encoding in which it is there, whatever else that
 * makes of the bytes.
 */
export function textToSearch(bytes: Buffer, language: Locale, isFound: (text: string) => boolean): string {
  const text = bytes.toString();
  if (!text.includes('\ufffd') || isUtf8Mostly(text)) return text;
  const readings = olderEncodings(bytes, language).map((encoding) => iconv.decode(bytes, encoding));
  return readings.find(isFound) ?? readings[0] ?? text;
}

/** How a word stands in older files, wherever that is another way than in UTF-8. */
export function olderForms(word: string): { encoding: TextEncoding; bytes: Buffer }[] {
  return OLDER_TEXT_ENCODINGS.map((encoding) => ({ encoding, bytes: iconv.encode(word, encoding) })).filter(
    ({ encoding, bytes }) => !bytes.equals(Buffer.from(word)) && iconv.decode(bytes, encoding) === word,
  );
}
