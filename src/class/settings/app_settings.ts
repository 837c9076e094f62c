/** Reads the settings under `app` for the page, and writes them. */
import { requireHandle } from '../../common/common';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { AGENT_HISTORY_SETTING } from '../../rules/agent_history';
import { normalizeSshKeepAliveInterval } from '../../rules/keepalive';
import { isPlainRecord } from '../../rules/records';
import { SETTING_RULES, type SettingRule } from '../../rules/settings';
import type { AppSettings } from '../../types/app_settings';
import type { RuntimeInfo } from '../../types/window_control';
import { addQueue } from '../cloud/queue';
import { getLockAccount } from '../lock_screen/lock_screen';
import { isSetting, readSettings } from './read_settings';

const PERMISSION_MODE = 'app.agent.permissionMode';
/**
 * Settings that each device has for itself. The one for the agent's history decides what is deleted on this
 * device. Earlier versions synced all of these but the first.
 */
const OWN_SETTINGS = [PERMISSION_MODE, 'app.system.autoLaunch', AGENT_HISTORY_SETTING];

const isOwn = (key: string) => OWN_SETTINGS.some((own) => key === own || key.startsWith(`${own}.`));

/** The settings as they are in force now. Corrected values aren't written back. */
export function readAppSettings({ closeAction, ...runtime }: RuntimeInfo): AppSettings {
  const stored = readSettings<AppSettings>('app');
  const { terminal } = stored;
  return {
    ...stored,
    system: { ...stored.system, exitAction: closeAction, closeAction },
    terminal: {
      ...terminal,
      keepAlive: {
        ...terminal.keepAlive,
        interval: normalizeSshKeepAliveInterval(terminal.keepAlive.interval),
      },
    },
    lockScreen: { ...stored.lockScreen, enabled: readLockStatus(stored.lockScreen.enabled) },
    runtime,
  };
}

/** The lock is stored with its password in the database; the settings only show it. */
function readLockStatus(stored: number): number {
  try {
    return getLockAccount().status;
  } catch (error) {
    console.error(error);
    return stored;
  }
}

/**
 * Writes a setting that this version knows, and sends it to the person's other devices, unless it belongs to
 * this machine alone. The account and the marks of this installation are outside of `app`, where neither the
 * page nor another device can write. `changed` names the entries of a table that the person has set, since
 * the others may have been set elsewhere.
 */
export function writeSetting(key: string, value: unknown, changed?: string[]): void {
  if (holdsPermissionMode(key)) throw new Refusal(say('SETTING_HAS_OWN_CALL'));
  const accepted = requireSetting(key, value);
  if (!key.startsWith('app.') || !isSetting(key)) throw new Refusal(say('SETTING_UNKNOWN', { key }));
  if (isOwn(key)) keepSetting(key, accepted);
  else saveSetting(key, accepted, changed);
}

/** Writes a value that the caller has checked, and sends it to the other devices. */
function saveSetting(key: string, value: unknown, changed?: string[]): void {
  requireHandle('store').set(key, value);
  const change = { id: key, value, changed };
  addQueue('config', 'config', change, null);
  tellChange(key);
}

/** Writes a value that the caller has checked, and that belongs to this machine alone. */
export function keepSetting(key: string, value: unknown): void {
  requireHandle('store').set(key, value);
  tellChange(key);
}

/**
 * Takes over a setting from another device of the person. Settings that each device has for itself, and those
 * that this version doesn't know, stay as they are. A value that the rules don't allow is refused. Of a table
 * only the `changed` entries are taken over.
 */
export function restoreSetting(key: string, given: unknown, changed?: string[]): void {
  const store = requireHandle('store');
  if (isOwn(key) || !SETTING_RULES.has(key)) return;
  const value = requireSetting(key, changed ? withEntries(store.get(key), given, changed) : given);
  store.batch(() => {
    store.set(key, value);
    if (key === 'app.terminal.explorerPosition') store.set('app.terminal.explorerPositionCustomized', true);
    const closeAction = `app.system.closeActionByPlatform.${process.platform}`;
    if (key === 'app.system.exitAction' && isSetting(closeAction))
      store.set(closeAction, value === 1 ? 1 : 0);
  });
  tellChange(key);
}

function withEntries(table: unknown, given: unknown, names: string[]): object {
  const entriesOf = (value: unknown) => (isPlainRecord(value) ? Object.entries(value) : []);
  return Object.fromEntries([
    ...entriesOf(table).filter(([name]) => !names.includes(name)),
    ...entriesOf(given).filter(([name]) => names.includes(name)),
  ]);
}

const listeners = new Set<(key: string) => void>();

/**
 * Calls the listener after every change that the person makes, here or on another device. Gives the function
 * that stops this.
 */
export function onSettingChange(listener: (key: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tellChange(key: string): void {
  for (const listener of listeners) listener(key);
}

/**
 * Gives the value as it is stored, or throws if the rules don't allow it. A value that replaces several
 * settings at once needs a valid value for each of them.
 */
export function requireSetting(key: string, value: unknown): unknown {
  const rule = SETTING_RULES.get(key);
  if (rule) return accept(rule, key, value);
  for (const [path, inner] of SETTING_RULES) {
    if (path.startsWith(`${key}.`) && requireHandle('store').has(path))
      accept(inner, path, memberOf(value, path.slice(key.length + 1)));
  }
  return value;
}

function accept({ accepts, read, refusal, code }: SettingRule, key: string, value: unknown): unknown {
  if (accepts(value)) return read ? read(value) : value;
  const reason = refusal ? say(refusal) : say('SETTING_VALUE_INVALID', { key });
  throw code ? new CodedError(reason, code) : new Refusal(reason);
}

function memberOf(value: unknown, path: string): unknown {
  return path.split('.').reduce((part, name) => (isPlainRecord(part) ? part[name] : undefined), value);
}

/** Whether writing this key would change the permission mode. That includes the keys above it. */
function holdsPermissionMode(key: string): boolean {
  return key === PERMISSION_MODE || PERMISSION_MODE.startsWith(`${key}.`);
}
