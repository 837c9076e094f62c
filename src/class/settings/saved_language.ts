import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { LOCALES, type Locale } from '../../rules/settings';

/** The language of the settings, for whoever has to tell the person something without opening them. */
export function readSavedLanguage(userData: string): Locale {
  try {
    const language: unknown = JSON.parse(readFileSync(join(userData, 'config.json'), 'utf8')).app.ui.language;
    return LOCALES.find((locale) => locale === language) ?? firstLanguage(process.env, process.platform);
  } catch {
    return firstLanguage(process.env, process.platform);
  }
}

/**
 * What a new installation speaks: the system's language, English where that isn't one of ours, and Chinese where the
 * system names none.
 */
export function firstLanguage({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv, platform: string): Locale {
  // Elsewhere the desktop needn't tell programs in this way.
  const fallback = platform === 'linux' ? '' : new Intl.DateTimeFormat().resolvedOptions().locale;
  const [named = ''] = (LC_ALL || LC_MESSAGES || LANG || fallback).split(/[.@]/);
  if (['', 'C', 'POSIX'].includes(named)) return 'zh-CN';
  if (!/^zh\b|^zh_/i.test(named)) return 'en-US';
  return /hant|tw|hk|mo/i.test(named) ? 'zh-HK' : 'zh-CN';
}
