import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { LOCALES, type Locale } from '../../rules/settings';

/** Reads the language from the settings file, for messages that are shown before the settings are open. */
export function readSavedLanguage(userData: string): Locale {
  try {
    const language: unknown = JSON.parse(readFileSync(join(userData, 'config.json'), 'utf8')).app.ui.language;
    return LOCALES.find((locale) => locale === language) ?? firstLanguage(process.env, process.platform);
  } catch {
    return firstLanguage(process.env, process.platform);
  }
}

/**
 * The language of a new installation: that of the system, or English if the program isn't translated into
 * that, or Chinese if the system names none.
 */
export function firstLanguage({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv, platform: string): Locale {
  // On other platforms, programs may not get these variables from the desktop.
  const fallback = platform === 'linux' ? '' : new Intl.DateTimeFormat().resolvedOptions().locale;
  const [named = ''] = (LC_ALL || LC_MESSAGES || LANG || fallback).split(/[.@]/);
  if (['', 'C', 'POSIX'].includes(named)) return 'zh-CN';
  if (!/^zh\b|^zh_/i.test(named)) return 'en-US';
  return /hant|tw|hk|mo/i.test(named) ? 'zh-HK' : 'zh-CN';
}
