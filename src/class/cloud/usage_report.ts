/*
 * Sends a small usage note at start and again on the full hour. Each run first compares the stored
 * time of the last success with the present local day, and returns early if they match. Failures
 * are only logged, since nobody waits for the result.
 */
import { Cron } from 'croner';
import { buildSettings, isConfigured } from '../../common/build_settings';
import { requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { localTime } from '../../common/local_time';
import { reportToCloud } from './request';

const EVERY_HOUR = '0 * * * *';
const LAST_REPORT = 'cloud.lastRecordAt';
const DAY_LENGTH = 'YYYY-MM-DD'.length;

/** Tells the cloud service once a day that this installation is in use; a day without a network tries every hour. */
export function startUsageReports(): void {
  if (!isConfigured(buildSettings.api)) return;
  new Cron(EVERY_HOUR, { unref: true }, reportUsage);
  void reportUsage();
}

export async function reportUsage(): Promise<void> {
  const store = requireHandle('store');
  const last = store.get(LAST_REPORT, 0);
  if (last !== 0 && dayOf(last) === dayOf(Date.now())) return;
  try {
    await reportToCloud('/client/usage_stat', {
      platform: process.platform,
      installId: store.get('installId'),
    });
    // Stored only after the request has succeeded, so a failed one is repeated by the next hourly
    // run.
    store.set(LAST_REPORT, Date.now());
  } catch (error) {
    console.error(messageOf(error));
  }
}

function dayOf(time: number): string {
  return localTime(new Date(time)).slice(0, DAY_LENGTH);
}
