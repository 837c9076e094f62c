import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { LOCALES, type Locale } from '../../rules/settings';

/** The language of the settings, for whoever has to tell the person something without opening them. */
export function readSavedLanguage(userData: string): Locale {
  try {
    const language: unknown = JSON.parse(readFileSync(join(userData, 'config.json'), 'utf8')).app.ui.language;
    return LOCALES.find((locale) => locale === language) ?? LOCALES[0];
  } catch {
    return LOCALES[0];
  }
}
