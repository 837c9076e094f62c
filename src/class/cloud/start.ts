import { syncTimer } from './schedule';
import { queueEverything } from './snapshot';
import { startUsageReports } from './usage_report';

/** What the cloud does by itself from the program's start on. */
export function startCloud(): void {
  try {
    queueEverything();
  } catch {
    // Nothing was queued, and the next start tries again; nobody waits for it.
  }
  syncTimer().start();
  startUsageReports();
}
