import { and, eq, type SQL } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { inTransactions } from '../database/in_transactions';
import type { Transaction } from '../database/open';
import type { JsonStore } from '../storage/json_store';
import type { ChangeTimes } from './change';
import { knownTimes } from './field_ages';
import { findMisplaced, queueLast } from './first_order';
import { beginQueue, isWaiting, lastSeq, queueSaved, SyncState } from './queue';
import { ownerOf } from './record_owners';
import { findWhole, type SyncedTable, syncedKinds } from './synced_records';

const INITIALIZED = 'cloud.sync.initialized';

const running = new WeakMap<JsonStore, Promise<void>>();

/**
 * Queues everything that is saved, once, so that the cloud starts with all of it. If this is broken off, the
 * next start begins anew, and until then nothing is sent.
 */
export function queueEverything(): Promise<void> {
  const store = requireHandle('store');
  if (store.get(INITIALIZED) === 1) return Promise.resolve();
  const snapshot = running.get(store) ?? takeSnapshot(store).finally(() => running.delete(store));
  running.set(store, snapshot);
  return snapshot;
}

async function takeSnapshot(store: JsonStore): Promise<void> {
  await queueRecords(eq(CloudSync.synced, SyncState.Pending), () => true);
  store.set(INITIALIZED, 1);
}

/**
 * Queues all records of the signed-in account again, for a cloud that has lost them. They keep the times of
 * their last changes, so that what is newer on another device still wins.
 */
export const queueOwnRecords = (): Promise<void> =>
  queueRecords(isWaiting(), (tx, id) => ownerOf(tx, id) === undefined);

async function queueRecords(
  isReplaced: SQL | undefined,
  isDue: (tx: Transaction, id: string) => boolean,
): Promise<void> {
  await queueAhead(
    (tx) => {
      // An earlier snapshot that was broken off may have queued records that have been deleted since.
      tx.delete(CloudSync)
        .where(and(eq(CloudSync.action, 'insert'), isReplaced))
        .run();
      beginQueue();
      return syncedKinds.flatMap(([table, { list }]) =>
        (list?.(tx) ?? []).filter((id) => isDue(tx, id)).map((id) => ({ table, id })),
      );
    },
    (tx, { table, id }, seq) => queueWhole(tx, table, id, seq, knownTimes(id)),
  );
  await queueAhead(findMisplaced, queueLast);
}

/** Queues a record as a new one, unless it has been deleted since it was listed. */
export function queueWhole(
  tx: Transaction,
  table: SyncedTable,
  id: string,
  seq?: number,
  changedAt?: ChangeTimes,
): void {
  const record = findWhole(tx, table, id);
  if (record) queueSaved(tx, table, { ...record, changedAt }, seq);
}

/**
 * Finds thousands of changes at once, and gives them their numbers then. The last one is queued first, so
 * that whatever a person changes between the transactions gets a higher number and follows them all.
 */
async function queueAhead<T>(
  find: (tx: Transaction) => T[],
  queue: (tx: Transaction, change: T, seq: number) => void,
): Promise<void> {
  let left: T[] | undefined;
  let before = 0;
  await inTransactions(requireHandle('dataSource'), (tx) => {
    if (!left) {
      left = find(tx);
      before = lastSeq(tx);
    }
    const change = left.pop();
    if (change) queue(tx, change, before + left.length + 1);
    return left.length > 0;
  });
}
