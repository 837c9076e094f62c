import type { Locale } from './settings';

/**
 * The likeliest encoding of a person's older files and file names that aren't in UTF-8, by their language.
 * The bytes can't tell: nearly every text in one of these encodings is valid in the others, too.
 */
export const OLDER_ENCODINGS = {
  'zh-CN': 'gb18030',
  'zh-HK': 'big5',
  'en-US': 'windows-1252',
} as const satisfies Record<Locale, string>;
