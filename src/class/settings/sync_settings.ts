/** Whether and when the background sync runs. None of this travels: each installation has its own. */
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { SyncResult } from '../../types/cloud_account';
import { isSchedule, syncTimer } from '../cloud/schedule';
import type { DEFAULT_SETTINGS } from './defaults';
import { readSettings } from './read_settings';

export type SyncSettings = typeof DEFAULT_SETTINGS.cloud.sync & {
  /** Missing until there was a sync. */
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

/** Every 60th minute or 24th hour. The scheduler takes them, but the page tells the person that they are wrong. */
const WHOLE_STEP = /^(?:\*\/60 |\S+ \*\/24 )/;

/** The type is the form in which the page edits the expression; only the page reads it. */
export function setSyncCron(expr: string, type: string): void {
  if (!isSchedule(expr) || WHOLE_STEP.test(expr)) throw new Refusal(say('SYNC_CRON_INVALID'));
  const store = requireHandle('store');
  store.batch(() => {
    store.set('cloud.sync.cron.expr', expr);
    store.set('cloud.sync.cron.type', type);
  });
  syncTimer().start();
}
