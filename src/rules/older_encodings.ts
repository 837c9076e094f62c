import type { Locale } from './settings';

/**
 * What a person's older files and their names are most likely in, where they aren't UTF-8. The bytes can't tell: nearly
 * every text in one of these is one in the others as well.
 */
export const OLDER_ENCODINGS = {
  'zh-CN': 'gb18030',
  'zh-HK': 'big5',
  'en-US': 'windows-1252',
} as const satisfies Record<Locale, string>;
