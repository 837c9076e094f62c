import { requireHandle } from '../../common/common';
import { SyncHistory } from './history';
import { syncTimer } from './schedule';
import { keepOrder } from './shown_lists';
import { queueEverything } from './snapshot';
import { startUsageReports } from './usage_report';

/** What the cloud does by itself from the program's start on. */
export async function startCloud(): Promise<void> {
  try {
    await queueEverything();
    keepOrder(new SyncHistory(requireHandle('store')));
  } catch (error) {
    // The next start tries again, and so does a sync; nobody waits for it.
    console.error('first cloud sync snapshot:', error);
  }
  syncTimer().start();
  startUsageReports();
}
