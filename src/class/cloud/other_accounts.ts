/** Records that are saved here and belong to another account than the one that is signed in. */
import { and, count, eq, inArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { inTransactions } from '../database/in_transactions';
import type { Transaction } from '../database/open';
import { findMisplaced, queueLast } from './first_order';
import { forgetLeft, SyncHistory } from './history';
import { namedRecords, queuedInsertions, queuedPlaces } from './queue';
import { claimRecords, isForeign, noteOwners, takeRecord } from './record_owners';
import { queueWhole } from './snapshot';
import { findRecord, type SyncedTable, syncedKinds } from './synced_records';
import { repeatUnsent } from './unsent';

/**
 * Called when `next` is about to be signed in. Records that belong to no other account yet are noted as those
 * of the account `before`.
 */
export function leaveRecordsTo(before: string, next: string): void {
  requireHandle('dataSource').transaction((tx) => {
    const foreign = foreignIds(tx);
    for (const [table, { list }] of syncedKinds) {
      const own = (list?.(tx) ?? []).filter((id) => !foreign.has(id));
      noteOwners(tx, table, own, before);
    }
    tx.delete(CloudSyncNote)
      .where(and(isForeign, eq(CloudSyncNote.account, next)))
      .run();
  });
}

/**
 * Called right after a sign-in, for records of this account that its cloud doesn't have yet. Another account
 * that has them too may have changed or deleted them here, so the changes that still have to be sent are made
 * again.
 */
export function takeUnsentRecords(): void {
  requireHandle('dataSource').transaction((tx) => {
    const foreign = foreignIds(tx);
    const unsent = queuedInsertions().filter((id) => foreign.has(id) || !findRecord(id));
    claimRecords(unsent);
    const groups = new Set(unsent);
    // Records that were in these groups may have lost them meanwhile.
    const members = queuedPlaces().filter(({ value }) =>
      namedRecords(JSON.parse(value)).some((id) => groups.has(id)),
    );
    repeatUnsent([...new Set([...unsent, ...members.map(({ extId }) => extId)])]);
  });
}

export function countForeignRecords(): number {
  const database = requireHandle('dataSource');
  const { tableName, extId } = CloudSyncNote;
  const counts = syncedKinds.flatMap(([table, { entity }]) => {
    if (!entity) return [];
    const isSaved = inArray(extId, database.select({ id: entity.id }).from(entity));
    const isOfTable = and(isForeign, eq(tableName, table), isSaved);
    return database.select({ records: count() }).from(CloudSyncNote).where(isOfTable).all();
  });
  return counts.reduce((sum, { records }) => sum + records, 0);
}

/**
 * Hands all records of other accounts over to the one that is signed in, passwords and keys included. They go
 * one by one, and records that others refer to go first, so that a sync in between finds nothing half done.
 * If this is broken off, the rest still belongs to the account before.
 */
export async function takeForeignRecords(): Promise<void> {
  const history = new SyncHistory(requireHandle('store'));
  const { owner } = history;
  let left: { table: SyncedTable; id: string }[] | undefined;
  await inTransactions(requireHandle('dataSource'), (tx) => {
    // Another account has signed in meanwhile.
    if (history.owner !== owner) return false;
    left ??= listForeign(tx).reverse();
    const next = left.pop();
    if (next) {
      takeRecord(tx, next.id);
      queueWhole(tx, next.table, next.id);
      return true;
    }
    for (const place of findMisplaced(tx)) queueLast(tx, place);
    tx.delete(CloudSyncNote).where(isForeign).run();
    return false;
  });
}

function listForeign(tx: Transaction) {
  forgetLeft();
  const foreign = foreignIds(tx);
  return syncedKinds.flatMap(([table, { list }]) =>
    (list?.(tx) ?? []).filter((id) => foreign.has(id)).map((id) => ({ table, id })),
  );
}

function foreignIds(tx: Transaction): Set<string> {
  const notes = tx.select({ id: CloudSyncNote.extId }).from(CloudSyncNote).where(isForeign).all();
  return new Set(notes.map(({ id }) => id));
}
