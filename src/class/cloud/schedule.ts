import { Cron } from 'croner';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { readSettings } from '../settings/read_settings';
import type { SyncSettings } from '../settings/sync_settings';
import { type RecordSync, recordSync } from './sync';

/** Whether these are times, and ever come: a 30th of February never does. */
export function isSchedule(expression: string): boolean {
  return Cron.validate(expression).valid && new Cron(expression, { paused: true }).nextRun() !== null;
}

/** Runs the sync in the background at the times that the person has chosen. */
class SyncTimer {
  private job: Cron | undefined;

  constructor(private readonly sync: RecordSync) {}

  /** Follows the settings as they are now; times that can't be read leave a running job alone. */
  start(): void {
    const { enabled, cron } = readSettings<SyncSettings>('cloud.sync');
    if (!isSchedule(cron.expr)) throw new Refusal('cron表达式错误');
    this.stop();
    if (enabled !== 1) return;
    const report = (error: unknown) => console.error('cloud sync error:', error);
    this.job = new Cron(cron.expr, { protect: true, unref: true, catch: report }, async () => {
      if (await this.sync.pull(true)) await this.sync.push(true);
    });
  }

  stop(): void {
    this.job?.stop();
    this.job = undefined;
  }
}

export const syncTimer = lazy(() => new SyncTimer(recordSync()));
