import { join } from 'node:path';
import type { Locale } from '../../rules/settings';
import { JsonStore } from '../storage/json_store';
import {
  addLaterSettings,
  dropLists,
  ensureAgentHistoryDefaults,
  migrateExplorerPosition,
  migrateSettings,
} from './config_migrations';
import { DEFAULT_SETTINGS } from './defaults';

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

/** Opens `config.json` and brings it up to the running version. A file that cannot be read stays as it is. */
export function loadStore(userData: string, version: string, platform: string): JsonStore {
  const { app } = DEFAULT_SETTINGS;
  const ui = { ...app.ui, language: firstLanguage(process.env, platform) };
  return new JsonStore({
    file: join(userData, 'config.json'),
    defaults: { ...DEFAULT_SETTINGS, app: { ...app, ui } },
    upgrade: (store) => {
      dropLists(store);
      migrateSettings(store, version, platform);
      ensureAgentHistoryDefaults(store);
      migrateExplorerPosition(store);
      addLaterSettings(store);
    },
  });
}
