import { LOCALES, type Locale } from '../rules/settings';
import { PAGE_TEXTS } from '../rules/texts/page';

/** Gives a text in the language that the page shows. */
export function sayOnPage(code: keyof typeof PAGE_TEXTS): string {
  const language = LOCALES.indexOf(document.documentElement.lang as Locale);
  return PAGE_TEXTS[code][language] ?? PAGE_TEXTS[code][0];
}
