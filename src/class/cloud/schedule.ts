import { Cron } from 'croner';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import type { JsonStore } from '../storage/json_store';
import { type RecordSync, recordSync } from './sync';

const DEFAULT_SYNC = { enabled: 0, cron: { expr: '0 0 * * *' } };

/** Runs the sync in the background at the times that the person has chosen. */
export class SyncTimer {
  private job: Cron | undefined;

  constructor(
    private readonly store: JsonStore,
    private readonly sync: RecordSync,
  ) {}

  /** Follows the settings as they are now; times that can't be read leave a running job alone. */
  start(): void {
    const { enabled, cron } = this.store.get('cloud.sync', DEFAULT_SYNC);
    if (!Cron.validate(cron.expr).valid) throw new Refusal('cron表达式错误');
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

export const syncTimer = lazy(() => new SyncTimer(requireHandle('store'), recordSync()));
