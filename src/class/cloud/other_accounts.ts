/** What is saved here and belongs to another account than the one that is signed in. */
import { and, count, eq, inArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import type { Transaction } from '../database/open';
import { findMisplaced, queueLast } from './first_order';
import { forgetLeft } from './history';
import { isForeign, noteOwner } from './record_owners';
import { queueWhole } from './snapshot';
import { syncedKinds } from './synced_records';

/** `next` is about to be signed in; whatever isn't another one's already belongs to the account before. */
export function leaveRecordsTo(before: string, next: string): void {
  requireHandle('dataSource').transaction((tx) => {
    const foreign = foreignIds(tx);
    for (const [table, { list }] of syncedKinds) {
      for (const id of list?.(tx) ?? []) if (!foreign.has(id)) noteOwner(tx, table, id, before);
    }
    tx.delete(CloudSyncNote)
      .where(and(isForeign, eq(CloudSyncNote.account, next)))
      .run();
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

/** Hands them all over to the account of now, passwords and keys included. */
export function takeForeignRecords(): void {
  requireHandle('dataSource').transaction((tx) => {
    const foreign = foreignIds(tx);
    tx.delete(CloudSyncNote).where(isForeign).run();
    forgetLeft();
    for (const [table, { list }] of syncedKinds) {
      for (const id of list?.(tx) ?? []) if (foreign.has(id)) queueWhole(tx, table, id);
    }
    for (const place of findMisplaced(tx)) queueLast(tx, place);
  });
}

function foreignIds(tx: Transaction): Set<string> {
  const notes = tx.select({ id: CloudSyncNote.extId }).from(CloudSyncNote).where(isForeign).all();
  return new Set(notes.map(({ id }) => id));
}
