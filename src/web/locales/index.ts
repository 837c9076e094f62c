import dayjs from 'dayjs';
import { localeContextKey } from 'element-plus';
import type { Language } from 'element-plus/es/locale';
import { type App, computed, shallowRef } from 'vue';
import { createI18n } from 'vue-i18n';
import { LOCALES, type Locale } from '../../rules/settings';
import { shownName } from '../../rules/shown_name';
import type { TextArguments, TextPath } from './paths';
import * as chinese from './zh-CN';

/**
 * The language is also kept in the page's storage, since the settings arrive only after the window is first
 * drawn.
 */
const STORAGE_KEY = 'LANGUAGE';

/**
 * The texts for each language, with those of the component kit and the names for dates. The default language
 * is part of the page, since loading another file would delay the first drawing by 15 ms. The others are
 * loaded when needed.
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

/** The present language. */
export const locale = computed(() => i18n.locale.value as Locale);

/** The text at a path in the present language, or the path itself if there is no text. */
export function t<Path extends TextPath>(path: Path, ...values: TextArguments<Path>): string {
  const shown = Object.entries(values[0] ?? {}).map(([name, value]) => [
    name,
    typeof value === 'string' ? readableName(value) : value,
  ]);
  return i18n.t(path, Object.fromEntries(shown));
}

/** A file's name or path in readable form. To do something with the file, use the original name. */
export const readableName = (name: string): string => shownName(name, locale.value);

/** Whether there is a text at a path that was put together from a value. */
export function hasText(path: string): path is TextPath {
  return i18n.te(path);
}

/** Changes the language of all texts on screen. An unknown language changes nothing. */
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

/** The language in use when the page was last closed. */
export function lastLocale(): string {
  return localStorage.getItem(STORAGE_KEY) ?? 'zh-CN';
}

/** Install this with `app.use`, so that the component kit's own texts follow the language. */
export const kitLocale = {
  install: (app: App) => app.provide(localeContextKey, kitTexts),
};
