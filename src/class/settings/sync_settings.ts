/** Whether and when the background sync runs. None of this travels: each installation has its own. */
import { Cron } from 'croner';
import { requireHandle } from '../../common/common';
import type { DEFAULT_SETTINGS } from './defaults';

type SyncSettings = typeof DEFAULT_SETTINGS.cloud.sync;

/** The job itself. `startSync` reads the settings anew, and fails for times that it cannot read. */
export interface SyncSchedule {
  startSync?(): unknown;
  stopSync?(): unknown;
}

export function getSync(): SyncSettings {
  return requireHandle('store').get<SyncSettings>('cloud.sync');
}

export async function setSync(value: number, schedule: SyncSchedule): Promise<void> {
  const store = requireHandle('store');
  try {
    store.set('cloud.sync.enabled', value);
    await (value === 1 ? schedule.startSync?.() : schedule.stopSync?.());
  } catch (error) {
    store.set('cloud.sync.enabled', 0);
    throw error;
  }
}

/** The type is the form in which the page edits the expression; only the page reads it. */
export async function setSyncCron(expr: string, type: string, schedule: SyncSchedule): Promise<void> {
  if (!Cron.validate(expr).valid) throw new Error('cron表达式字符串验证失败');
  const store = requireHandle('store');
  store.batch(() => {
    store.set('cloud.sync.cron.expr', expr);
    store.set('cloud.sync.cron.type', type);
  });
  await schedule.startSync?.();
}
