import dayjs from 'dayjs';
import { localeContextKey } from 'element-plus';
import type { Language } from 'element-plus/es/locale';
import { type App, computed, shallowRef } from 'vue';
import { createI18n } from 'vue-i18n';
import { LOCALES, type Locale } from '../../rules/settings';
import { shownName } from '../../rules/shown_name';
import type { TextArguments, TextPath } from './paths';
import * as chinese from './zh-CN';

/** Page storage keeps the language of last time, since the settings arrive only after the first picture. */
const STORAGE_KEY = 'LANGUAGE';

/**
 * Each holds the widget kit's texts and the names of dates, too. The language that the program starts with comes with
 * the page, whose first picture would wait 15 ms for a file more; the others have files of their own.
 */
const CATALOGUES = {
  'zh-CN': async () => chinese,
  'en-US': () => import('./en-US'),
  'zh-HK': () => import('./zh-HK'),
};

const i18n = createI18n({
  legacy: false,
  locale: 'zh-CN',
  fallbackLocale: false,
  missingWarn: false,
  fallbackWarn: false,
}).global;

const kitTexts = shallowRef<Language>();
let wanted: Locale | undefined;

/** The language in force. */
export const locale = computed(() => i18n.locale.value as Locale);

/** The text at a path, in the language in force; a path without a text gives the path itself. */
export function t<Path extends TextPath>(path: Path, ...values: TextArguments<Path>): string {
  const shown = Object.entries(values[0] ?? {}).map(([name, value]) => [
    name,
    typeof value === 'string' ? readableName(value) : value,
  ]);
  return i18n.t(path, Object.fromEntries(shown));
}

/** A file's name or path as people read it. Whatever is done to the file takes the original one. */
export const readableName = (name: string): string => shownName(name, locale.value);

/** Whether the language in force has a text at a path that was put together from a value. */
export function hasText(path: string): path is TextPath {
  return i18n.te(path);
}

/** Switches every text on screen. A language that the program doesn't have changes nothing. */
export async function setLocale(code: string): Promise<void> {
  const next = LOCALES.find((known) => known === code);
  if (!next) return;
  wanted = next;
  const { default: texts, kit, dates } = await CATALOGUES[next]();
  if (wanted !== next) return;
  i18n.setLocaleMessage(next, texts);
  i18n.locale.value = next;
  kitTexts.value = kit;
  dayjs.locale(dates);
  document.documentElement.lang = next;
  document.title = t('global.kvDetails.title');
  localStorage.setItem(STORAGE_KEY, next);
}

/** The language that the page closed with. */
export function lastLocale(): string {
  return localStorage.getItem(STORAGE_KEY) ?? 'zh-CN';
}

/** For `app.use`: the kit's own texts follow the language in every application of the page. */
export const kitLocale = {
  install: (app: App) => app.provide(localeContextKey, kitTexts),
};
