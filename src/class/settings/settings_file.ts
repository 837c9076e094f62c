import { join } from 'node:path';
import { JsonStore } from '../storage/json_store';
import {
  addLaterSettings,
  dropLists,
  ensureAgentHistoryDefaults,
  migrateExplorerPosition,
  migrateSettings,
} from './config_migrations';
import { DEFAULT_SETTINGS } from './defaults';
import { firstLanguage } from './saved_language';

/** Opens `config.json`, and brings it up to the running version. A file that can't be read stays as it is. */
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
