import { requireHandle } from '../../common/common';
import { queueOrder } from './first_order';
import { queueChange } from './queue';
import { syncedKinds } from './synced_records';

const INITIALIZED = 'cloud.sync.initialized';

/**
 * Queues everything that is saved, once, so that the cloud starts with all of it. A failure leaves nothing
 * queued, and the next start tries again.
 */
export function queueEverything(): void {
  const store = requireHandle('store');
  if (store.get(INITIALIZED) === 1) return;
  requireHandle('dataSource').transaction((tx) => {
    for (const [table, { list }] of syncedKinds) {
      for (const record of list?.(tx) ?? []) queueChange(tx, table, 'insert', record);
    }
    queueOrder(tx);
  });
  store.set(INITIALIZED, 1);
}
