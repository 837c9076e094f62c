/**
 * Whether and when the background sync runs. Each installation has its own settings for that, so they aren't
 * synced.
 */
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { SyncResult } from '../../types/cloud_account';
import { isSchedule, syncTimer } from '../cloud/schedule';
import type { DEFAULT_SETTINGS } from './defaults';
import { readSettings } from './read_settings';

export type SyncSettings = typeof DEFAULT_SETTINGS.cloud.sync & {
  /** Missing until the first sync. */
  result?: SyncResult;
};

export function getSync(): SyncSettings {
  return readSettings<SyncSettings>('cloud.sync');
}

export function setSync(value: number): void {
  const store = requireHandle('store');
  try {
    store.set('cloud.sync.enabled', value);
    if (value === 1) syncTimer().start();
    else syncTimer().stop();
  } catch (error) {
    store.set('cloud.sync.enabled', 0);
    throw error;
  }
}

/**
 * Matches steps of 60 minutes or 24 hours. The scheduler accepts them, but the page tells the person that
 * they are wrong.
 */
const WHOLE_STEP = /^(?:\*\/60 |\S+ \*\/24 )/;

/** `type` is the form in which the page edits the expression; only the page uses it. */
export function setSyncCron(expr: string, type: string): void {
  if (!isSchedule(expr) || WHOLE_STEP.test(expr)) throw new Refusal(say('SYNC_CRON_INVALID'));
  const store = requireHandle('store');
  store.batch(() => {
    store.set('cloud.sync.cron.expr', expr);
    store.set('cloud.sync.cron.type', type);
  });
  syncTimer().start();
}
