import { and, eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { inTransactions } from '../database/in_transactions';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import type { JsonStore } from '../storage/json_store';
import { findMisplaced, queueLast } from './first_order';
import { beginQueue, lastSeq, queueSaved, SyncState } from './queue';
import { type SyncedTable, syncedKind, syncedKinds } from './synced_records';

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
  await queueAhead(
    (tx) => {
      // What a snapshot that was broken off has left may have been deleted since.
      tx.delete(CloudSync)
        .where(and(eq(CloudSync.action, 'insert'), eq(CloudSync.synced, SyncState.Pending)))
        .run();
      beginQueue();
      return syncedKinds.flatMap(([table, { list }]) => (list?.(tx) ?? []).map((id) => ({ table, id })));
    },
    (tx, { table, id }, seq) => queueWhole(tx, table, id, seq),
  );
  await queueAhead(findMisplaced, queueLast);
  store.set(INITIALIZED, 1);
}

/** A record as a new one, unless it has been deleted since it was listed. */
export function queueWhole(tx: Transaction, table: SyncedTable, id: string, seq?: number): void {
  const entity = syncedKind(table)?.entity;
  const record = entity && findRow(tx, entity, id);
  if (!record) return;
  const { groupId, ...value }: { id: string; groupId?: string | null } = { id, ...record };
  queueSaved(tx, table, { ...value, groupId: groupId ?? undefined }, seq);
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
