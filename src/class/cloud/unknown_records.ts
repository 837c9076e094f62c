/**
 * Records that were saved before another account was signed in. Its other devices don't have them, and would
 * pass over a change of what they don't have.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { insertRow } from '../database/rows';
import { namedRecords, queueChange, queuedChanges } from './queue';
import { findRecord, type SyncedRecord, syncedKinds } from './synced_records';

const isNoted = eq(CloudSyncNote.kind, 'unknown');

/** Another account has been signed in: it may know nothing of what is saved here. */
export function noteAllUnknown(): void {
  requireHandle('dataSource').transaction((tx) => {
    tx.delete(CloudSyncNote).where(isNoted).run();
    for (const [tableName, { list }] of syncedKinds) {
      for (const { id } of list?.(tx) ?? []) {
        insertRow(tx, CloudSyncNote, {
          ...{ id: newId(), kind: 'unknown', tableName, extId: id },
          ...{ action: '', value: '' },
        });
      }
    }
  });
}

export function noteKnown(ids: string[]): void {
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(isNoted, inArray(CloudSyncNote.extId, ids)))
    .run();
}

/** Whatever the waiting changes are about, or refer to, goes out whole and before them. */
export function queueUnknown(): void {
  requireHandle('dataSource').transaction((tx) => {
    const notes = tx.select({ id: CloudSyncNote.extId }).from(CloudSyncNote).where(isNoted).all();
    const unknown = new Set(notes.map(({ id }) => id));
    if (unknown.size === 0) return;
    const waiting = queuedChanges();
    const added = waiting.filter(({ action }) => action === 'insert').map(({ extId }) => extId);
    for (const id of added) unknown.delete(id);
    const missing: SyncedRecord[] = [];
    const addMissing = (ids: string[]) => {
      for (const id of ids) {
        const record = unknown.delete(id) ? findRecord(id) : undefined;
        if (!record) continue;
        addMissing(namedRecords(record.value));
        missing.push(record);
      }
    };
    for (const { value } of waiting) addMissing(namedRecords(JSON.parse(value)));
    if (missing.length === 0) return;
    // An AI provider and its default model name each other.
    const order = syncedKinds.map(([table]) => table);
    missing.sort((one, other) => order.indexOf(one.table) - order.indexOf(other.table));
    for (const { table, value } of missing) queueChange(tx, table, 'insert', value);
    let seq = queuedChanges().at(-1)?.seq ?? 0;
    for (const { id } of waiting) {
      seq += 1;
      tx.update(CloudSync).set({ seq }).where(eq(CloudSync.id, id)).run();
    }
    noteKnown(missing.map(({ value }) => value.id));
  });
}
