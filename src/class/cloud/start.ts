import { requireHandle } from '../../common/common';
import { SyncHistory } from './history';
import { syncTimer } from './schedule';
import { keepOrder } from './shown_lists';
import { queueEverything } from './snapshot';
import { startUsageReports } from './usage_report';

/** Starts what the cloud does in the background. */
export async function startCloud(): Promise<void> {
  try {
    await queueEverything();
    keepOrder(new SyncHistory(requireHandle('store')));
  } catch (error) {
    // The error is only logged, since nobody waits for the snapshot. The next start or sync tries again.
    console.error('first cloud sync snapshot:', error);
  }
  syncTimer().start();
  startUsageReports();
}
