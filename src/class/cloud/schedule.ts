import { Cron } from 'croner';
import { sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { say } from '../../common/say';
import { readSettings } from '../settings/read_settings';
import type { SyncSettings } from '../settings/sync_settings';
import { newestUnsent } from './queue';
import { type RecordSync, recordSync } from './sync';

/** Whether the text is a valid cron expression whose time ever comes: a 30th of February never does. */
export function isSchedule(expression: string): boolean {
  return Cron.validate(expression).valid && new Cron(expression, { paused: true }).nextRun() !== null;
}

/**
 * How often the timer looks for changes to send. A change is sent within a minute, together with those that
 * follow it in that time.
 */
const LOOK_EVERY_MS = 30_000;
/**
 * After each failure the pause before the next try grows, up to this length, unless there is something new to
 * send.
 */
const LONGEST_PAUSE_MS = 3_600_000;

/**
 * Stands in for the number of the newest change when there is nothing to send, and only news from elsewhere
 * is due.
 */
const NOTHING_UNSENT = -1;
const NOTHING_STUCK = { at: 0, pauseMs: 0, until: 0 };

/** Runs the sync in the background at the times that the person has chosen, and soon after each change. */
export class SyncTimer {
  private job: Cron | undefined;
  private looks: NodeJS.Timeout | undefined;
  /** The newest change that could not be sent, and when to try again. */
  private stuck = NOTHING_STUCK;
  /**
   * True while changes from elsewhere may have been missed, because the program was closed or the machine
   * asleep at the chosen time.
   */
  private isBehind = true;
  private lastLook = 0;

  constructor(private readonly sync: RecordSync) {}

  /**
   * Starts the timer with the current settings. If their times can't be read, a running timer goes on as it
   * is.
   */
  start(): void {
    const { enabled, cron } = readSettings<SyncSettings>('cloud.sync');
    if (!isSchedule(cron.expr)) throw new Refusal(say('SYNC_CRON_INVALID'));
    this.stop();
    if (enabled !== 1) return;
    const report = (error: unknown) => console.error('cloud sync error:', error);
    this.lastLook = Date.now();
    this.job = new Cron(cron.expr, { protect: true, unref: true, catch: report }, () => this.run());
    this.looks = setInterval(() => void this.sendNews().catch(report), LOOK_EVERY_MS).unref();
  }

  stop(): void {
    this.job?.stop();
    this.job = undefined;
    clearInterval(this.looks);
  }

  private async run(): Promise<void> {
    if (await this.sync.pull(true)) {
      this.isBehind = false;
      await this.sync.push(true);
    }
    // The settings page shows how the sync went.
    sendToPage('records', ['settings']);
  }

  private async sendNews(): Promise<void> {
    const now = Date.now();
    if (now - this.lastLook > 2 * LOOK_EVERY_MS) this.isBehind = true;
    this.lastLook = now;
    const { at, pauseMs, until } = this.stuck;
    const newest = newestUnsent() ?? (this.isBehind ? NOTHING_UNSENT : undefined);
    if (newest === undefined || (newest === at && performance.now() < until)) return;
    const longer = newest === at ? Math.min(pauseMs * 2, LONGEST_PAUSE_MS) : LOOK_EVERY_MS;
    const stuck = { at: newest, pauseMs: longer, until: Number.POSITIVE_INFINITY };
    this.stuck = stuck;
    try {
      await this.run();
    } finally {
      stuck.until = performance.now() + longer;
    }
    // The news has arrived, so the next time that news is due, such as after tonight's sleep, counts as a
    // first try.
    if (newest === NOTHING_UNSENT && !this.isBehind) this.stuck = NOTHING_STUCK;
  }
}

export const syncTimer = lazy(() => new SyncTimer(recordSync()));
