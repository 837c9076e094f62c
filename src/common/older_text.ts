/**
 * Reads texts that aren't in UTF-8. Their bytes don't tell the encoding, since nearly every text is valid in
 * all of the older ones. It is guessed from a declaration in the text, from the person's language, and from
 * the words that are being looked for.
 */
import iconv from 'iconv-lite';
import { OLDER_ENCODINGS } from '../rules/older_encodings';
import type { Locale } from '../rules/settings';
import type { TextEncoding } from '../types/text_encoding';

/** The declaration of an encoding in web pages, style sheets and XML. */
const DECLARATION = /(?:<meta\s[^>]*\bcharset\s*=|<\?xml\s[^>]*\bencoding\s*=|@charset)\s*["']?([\w-]+)/i;
/** In bytes. Browsers look for the declaration only in this part, too. */
const DECLARED_WITHIN = 1024;
export const OLDER_TEXT_ENCODINGS = ['windows-1252', 'gb18030', 'big5'] as const;

/** The encodings that a text may be in, the most likely first. */
export function olderEncodings(bytes: Buffer, language: Locale): TextEncoding[] {
  const declared = declaredEncoding(bytes);
  return [...new Set([...(declared ? [declared] : []), OLDER_ENCODINGS[language], ...OLDER_TEXT_ENCODINGS])];
}

/** The encoding that a text declares itself, if it is one of the older ones. */
export function declaredEncoding(bytes: Buffer): TextEncoding | undefined {
  const [, name = ''] = DECLARATION.exec(bytes.toString('latin1', 0, DECLARED_WITHIN)) ?? [];
  try {
    const known = new TextDecoder(name).encoding.replace('gbk', 'gb18030');
    return OLDER_TEXT_ENCODINGS.find((encoding) => encoding === known);
  } catch {
    // The name of the encoding is unknown.
    return undefined;
  }
}

/** This many characters are enough to tell. */
const SAMPLE = 64 * 1024;

/** Characters that are usual in texts: Chinese, western European letters, and signs. */
const FAMILIAR = /[\u00a0-\u017f\u2000-\ufffc\u{10000}-\u{10ffff}]/gu;

/**
 * Whether a text that was read as UTF-8 really is in UTF-8, apart from a few broken characters, as in a log.
 * Reading it in an older encoding would break all other characters. Chinese text in GBK often looks like rare
 * letters of UTF-8 with some broken ones in between.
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
 * Reads a text in the encoding in which `isFound` finds something. Only for searching: the rest of the text
 * may be wrong, so never write it back.
 */
export function textToSearch(bytes: Buffer, language: Locale, isFound: (text: string) => boolean): string {
  const text = bytes.toString();
  if (!text.includes('\ufffd') || isUtf8Mostly(text)) return text;
  const readings = olderEncodings(bytes, language).map((encoding) => iconv.decode(bytes, encoding));
  return readings.find(isFound) ?? readings[0] ?? text;
}

/** The bytes of a word in each older encoding in which they differ from UTF-8. */
export function olderForms(word: string): { encoding: TextEncoding; bytes: Buffer }[] {
  return OLDER_TEXT_ENCODINGS.map((encoding) => ({ encoding, bytes: iconv.encode(word, encoding) })).filter(
    ({ encoding, bytes }) => !bytes.equals(Buffer.from(word)) && iconv.decode(bytes, encoding) === word,
  );
}
