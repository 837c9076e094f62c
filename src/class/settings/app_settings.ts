/** The settings under `app`: what the page reads of them, and the one way in which it writes them. */
import { requireHandle } from '../../common/common';
import { CodedError, Refusal } from '../../common/errors';
import type { AppSettings } from '../../types/app_settings';
import type { RuntimeInfo } from '../../types/window_control';
import { addQueue } from '../cloud/queue';
import { getLockAccount } from '../lock_screen/lock_screen';
import { isSshKeepAliveInterval, normalizeSshKeepAliveInterval } from '../ssh/keepalive';

const KEEPALIVE_INTERVAL = 'app.terminal.keepAlive.interval';
const KEEPALIVE_ENABLED = 'app.terminal.keepAlive.enabled';
const PERMISSION_MODE = 'app.agent.permissionMode';

/** The settings as they hold now; nothing of what it corrects is written back. */
export function readAppSettings({ closeAction, ...runtime }: RuntimeInfo): AppSettings {
  const stored = requireHandle('store').get<AppSettings>('app');
  const { terminal } = stored;
  return {
    ...stored,
    system: { ...stored.system, exitAction: closeAction, closeAction },
    terminal: {
      ...terminal,
      keepAlive: {
        ...terminal?.keepAlive,
        interval: normalizeSshKeepAliveInterval(terminal?.keepAlive?.interval),
      },
    },
    lockScreen: { ...stored.lockScreen, enabled: readLockStatus(stored.lockScreen?.enabled) },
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
 * Writes a setting that is already there, and sends it to the person's other devices. The account and
 * the marks of this installation lie outside `app`, where neither the page nor another device writes.
 */
export function writeSetting(key: string, value: unknown): void {
  const accepted = acceptSetting(key, value);
  if (!key.startsWith('app.') || !requireHandle('store').has(key)) throw new Refusal(`配置项 ${key} 不存在`);
  saveSetting(key, accepted);
}

/** The same for a value whose owner has checked it. */
export function saveSetting(key: string, value: unknown): void {
  requireHandle('store').set(key, value);
  const change = { id: key, value };
  addQueue('config', 'config', change, null);
}

/**
 * A setting from the person's other devices. What those may not write, and what this installation
 * doesn't have, stays as it is.
 */
export function restoreSetting(key: string, value: unknown): void {
  const store = requireHandle('store');
  if (!key.startsWith('app.') || holdsPermissionMode(key) || !store.has(key)) return;
  store.batch(() => {
    store.set(key, value);
    if (key === 'app.terminal.explorerPosition') store.set('app.terminal.explorerPositionCustomized', true);
    const closeAction = `app.system.closeActionByPlatform.${process.platform}`;
    if (key === 'app.system.exitAction' && store.has(closeAction))
      store.set(closeAction, value === 1 ? 1 : 0);
  });
}

function acceptSetting(key: string, value: unknown): unknown {
  if (holdsPermissionMode(key)) throw new Refusal('Agent权限模式必须使用专用设置接口');
  if (key === KEEPALIVE_INTERVAL) {
    // The page's field gives its text.
    const seconds = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
    if (isSshKeepAliveInterval(seconds)) return seconds;
    throw new CodedError('SSH 心跳间隔须为 1～3600 秒的整数', 'SSH_KEEPALIVE_INTERVAL_INVALID');
  }
  if (key === KEEPALIVE_ENABLED && value !== 0 && value !== 1) {
    throw new CodedError('SSH 心跳开关无效', 'SSH_KEEPALIVE_STATUS_INVALID');
  }
  return value;
}

/** Also true for the members above it, whose replacement would replace it too. */
function holdsPermissionMode(key: string): boolean {
  return key === PERMISSION_MODE || PERMISSION_MODE.startsWith(`${key}.`);
}
