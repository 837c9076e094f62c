import { SETTING_RULES } from '../../rules/settings';
import type { JsonStore } from '../storage/json_store';
import { isLaterVersion } from '../version_order';
import { DEFAULT_SETTINGS } from './defaults';

type Settings = Pick<JsonStore, 'has' | 'get' | 'set' | 'delete'>;

/** Where the file explorer opens beside a terminal, unless the person has chosen another place. */
export const DEFAULT_EXPLORER_POSITION = DEFAULT_SETTINGS.app.terminal.explorerPosition;
/** The explorer's default place before release 3.2.0. */
const LEGACY_EXPLORER_POSITION = 'left';

/** The key of the version that a settings file was last brought up to. */
const MIGRATED_VERSION = 'migratedVersion';

/** Each migration runs once, at the first start of its version or of a later one. */
const MIGRATIONS: [version: string, migrate: (store: Settings, platform: string) => void][] = [
  [
    '2.0.0',
    (store) => {
      if (!store.has('cloud.sync.cron') || !store.has('cloud.lastRecordAt')) {
        const { lastRecordAt, sync } = DEFAULT_SETTINGS.cloud;
        store.set('cloud.lastRecordAt', lastRecordAt);
        store.set('cloud.sync', sync);
      }
      setMissing(store, 'patch.2-0-0', false);
      setMissing(
        store,
        'app.terminal.rightMenu.autoExpand',
        DEFAULT_SETTINGS.app.terminal.rightMenu.autoExpand,
      );
      if (store.has('app.terminal.monitor.enabled')) {
        store.set('app.terminal.rightMenu.autoExpand.enabled', store.get('app.terminal.monitor.enabled'));
        store.delete('app.terminal.monitor');
      }
      setMissing(store, 'app.mainMenu', DEFAULT_SETTINGS.app.mainMenu);
    },
  ],
  ['2.0.2', (store) => setMissing(store, 'cloud.refreshToken', '')],
  [
    '3.0.0',
    (store, platform) => {
      setMissing(store, 'app.terminal.explorerPosition', LEGACY_EXPLORER_POSITION);
      migrateCloseAction(store, platform);
    },
  ],
  ['3.1.0', (store) => setMissing(store, 'app.agent.history', DEFAULT_SETTINGS.app.agent.history)],
  [
    '3.2.0',
    (store) => {
      setMissing(store, 'app.shortcuts', DEFAULT_SETTINGS.app.shortcuts);
      addLaterSettings(store);
      setMissing(store, 'app.agent.permissionMode', DEFAULT_SETTINGS.app.agent.permissionMode);
    },
  ],
];

export function migrateSettings(store: Settings, version: string, platform: string): void {
  const migrated = store.get(MIGRATED_VERSION);
  const done = typeof migrated === 'string' ? migrated : '0.0.0';
  for (const [target, migrate] of MIGRATIONS) {
    if (isLaterVersion(target, done) && !isLaterVersion(target, version)) migrate(store, platform);
  }
  if (migrated !== version) store.set(MIGRATED_VERSION, version);
}

/**
 * Before 3.0.0 one setting said on all platforms what closing the window does; now each platform has its own.
 * People who had the program before keep what closing did on this machine.
 */
function migrateCloseAction(store: Settings, platform: string): void {
  const byPlatform = 'app.system.closeActionByPlatform';
  const defaults: Record<string, number> = DEFAULT_SETTINGS.app.system.closeActionByPlatform;
  for (const [name, action] of Object.entries(defaults)) setMissing(store, `${byPlatform}.${name}`, action);
  if (store.get('app.system.closeActionMigrated') === true) return;
  const installId = store.get('installId');
  const installed = typeof installId === 'string' && installId !== '';
  if (installed && Object.hasOwn(defaults, platform)) {
    store.set(`${byPlatform}.${platform}`, store.get('app.system.exitAction') === 1 ? 1 : 0);
  }
  store.set('app.system.closeActionMigrated', true);
}

/**
 * Removes lists that stand in the place of several settings, since none of those could be set. Earlier
 * versions accepted such lists from a sync.
 */
export function dropLists(store: Settings): void {
  for (const path of SETTING_RULES.keys()) {
    const names = path.split('.');
    for (let depth = 1; depth < names.length; depth++) {
      const group = names.slice(0, depth).join('.');
      if (Array.isArray(store.get(group))) store.delete(group);
    }
  }
}

/**
 * Adds missing defaults. An existing value stays, even if it is invalid; then nothing of the agent's history
 * is deleted.
 */
export function ensureAgentHistoryDefaults(store: Settings): void {
  for (const [name, value] of Object.entries(DEFAULT_SETTINGS.app.agent.history)) {
    setMissing(store, `app.agent.history.${name}`, value);
  }
}

/**
 * Moves the explorer to its new default place once. A flag notes that, and not the version, since some
 * settings files already had the new version.
 */
export function migrateExplorerPosition(store: Settings): void {
  setMissing(store, 'app.terminal.explorerPositionCustomized', false);
  if (store.get('patch.explorer-bottom') === true) return;
  const chosen = store.get('app.terminal.explorerPositionCustomized') === true;
  if (!chosen && store.get('app.terminal.explorerPosition') === LEGACY_EXPLORER_POSITION) {
    store.set('app.terminal.explorerPosition', DEFAULT_EXPLORER_POSITION);
  }
  store.set('patch.explorer-bottom', true);
}

/** Adds settings of later versions, since only settings that exist can be changed. */
export function addLaterSettings(store: Settings): void {
  const { sftp, screenReader } = DEFAULT_SETTINGS.app.terminal;
  setMissing(store, 'app.terminal.sftp.rememberLastDir', sftp.rememberLastDir);
  setMissing(store, 'app.terminal.screenReader', screenReader);
}

function setMissing(store: Settings, path: string, value: unknown): void {
  if (!store.has(path)) store.set(path, value);
}
