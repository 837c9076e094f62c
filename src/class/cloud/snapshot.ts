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
 * Queues everything that is saved, once, so that the cloud starts with all of it. Whatever breaks off, the next start
 * begins anew, and until then nothing is sent.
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

/** The same for an account whose cloud has lost all records. What is newer on another device goes on being so. */
export const queueOwnRecords = (): Promise<void> =>
  queueRecords(isWaiting(), (tx, id) => ownerOf(tx, id) === undefined);

async function queueRecords(
  isReplaced: SQL | undefined,
  isDue: (tx: Transaction, id: string) => boolean,
): Promise<void> {
  await queueAhead(
    (tx) => {
      // What was broken off before it was through may have left records that are deleted by now.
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

/** A record as a new one, unless it has been deleted since it was listed. */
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
 * Thousands of changes are found at once and get numbers that are theirs from then on. The last one is queued first, so
 * that whatever a person changes between the transactions gets a higher number, and follows them all.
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
