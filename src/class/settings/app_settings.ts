/** The settings under `app`: what the page reads of them, and the one way in which it writes them. */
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
 * Each device has these for itself: how much of the agent's history is kept decides what is deleted here. Earlier
 * versions sent all but the first.
 */
const OWN_SETTINGS = [PERMISSION_MODE, 'app.system.autoLaunch', AGENT_HISTORY_SETTING];

const isOwn = (key: string) => OWN_SETTINGS.some((own) => key === own || key.startsWith(`${own}.`));

/** The settings as they hold now; nothing of what it corrects is written back. */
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

/** The lock is kept with its password, in the database; the settings only show it. */
function readLockStatus(stored: number): number {
  try {
    return getLockAccount().status;
  } catch (error) {
    console.error(error);
    return stored;
  }
}

/**
 * Writes a setting that this version knows, and sends it to the person's other devices unless it is this machine's
 * alone. The account and the marks of this installation lie outside `app`, where neither the page nor another device
 * writes. `changed` names the entries of a table that the person has set: the others may have been set elsewhere.
 */
export function writeSetting(key: string, value: unknown, changed?: string[]): void {
  if (holdsPermissionMode(key)) throw new Refusal(say('SETTING_HAS_OWN_CALL'));
  const accepted = requireSetting(key, value);
  if (!key.startsWith('app.') || !isSetting(key)) throw new Refusal(say('SETTING_UNKNOWN', { key }));
  if (isOwn(key)) keepSetting(key, accepted);
  else saveSetting(key, accepted, changed);
}

/** The same for a value whose owner has checked it. */
function saveSetting(key: string, value: unknown, changed?: string[]): void {
  requireHandle('store').set(key, value);
  const change = { id: key, value, changed };
  addQueue('config', 'config', change, null);
  tellChange(key);
}

/** The same for one that is this machine's alone. */
export function keepSetting(key: string, value: unknown): void {
  requireHandle('store').set(key, value);
  tellChange(key);
}

/**
 * A setting from the person's other devices. What each device has for itself, and what this version doesn't know,
 * stays as it is; a value that the rules don't allow is refused here too. Of a table only the `changed` entries are
 * taken over.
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

/** Tells of every change that the person makes, here or on another device. Gives back the way to stop that. */
export function onSettingChange(listener: (key: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tellChange(key: string): void {
  for (const listener of listeners) listener(key);
}

/**
 * The value as it is stored, when the rules allow it. One that replaces several settings at once needs a
 * valid value for each of them.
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

/** Also true for the members above it, whose replacement would replace it too. */
function holdsPermissionMode(key: string): boolean {
  return key === PERMISSION_MODE || PERMISSION_MODE.startsWith(`${key}.`);
}
