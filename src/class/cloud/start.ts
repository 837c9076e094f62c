import { requireHandle } from '../../common/common';
import { SyncHistory } from './history';
import { syncTimer } from './schedule';
import { keepOrder } from './shown_lists';
import { queueEverything } from './snapshot';
import { startUsageReports } from './usage_report';

/** What the cloud does by itself from the program's start on. */
export function startCloud(): void {
  try {
    queueEverything();
    keepOrder(new SyncHistory(requireHandle('store')));
  } catch {
    // The next start tries again; nobody waits for it.
  }
  syncTimer().start();
  startUsageReports();
}
