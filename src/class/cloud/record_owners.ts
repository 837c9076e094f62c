/**
 * Notes which account the records belong to. A record that is saved while an account is signed in, or arrives
 * from its cloud, belongs to that account, and no other account learns of it. Only records that don't belong
 * to the signed-in account have a note.
 */
import { and, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { localTime } from '../../common/local_time';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { insertRow } from '../database/rows';
import { type ListPositions, listsOf } from '../ordered_tree/list_positions';
import { forgetLeft, SyncHistory } from './history';

/**
 * Stands for an account that isn't known: earlier releases noted only that a record belongs to another one.
 */
const UNNAMED = 'unnamed';

export const isForeign = eq(CloudSyncNote.kind, 'unknown');

/** The other account that a record belongs to; undefined for a record of the signed-in account. */
export function ownerOf(tx: Transaction, id: string): string | undefined {
  const find = madeOnce(tx, 'owner of a record', () =>
    tx
      .select({ account: CloudSyncNote.account })
      .from(CloudSyncNote)
      .where(and(isForeign, eq(CloudSyncNote.extId, sql.placeholder('id'))))
      .prepare(),
  );
  const note = find.get({ id });
  return note && (note.account || UNNAMED);
}

/**
 * Counts the records of other accounts ahead of one that has been moved. The other devices of its account
 * lack those records, and count without them.
 */
export function countForeignAhead(tx: Transaction, places: ListPositions, id: string): number {
  if (!tx.select({ id: CloudSyncNote.id }).from(CloudSyncNote).where(isForeign).limit(1).get()) return 0;
  const lists = listsOf(tx, places).map((list) => list.map(({ record }) => record));
  const list = lists.find((ids) => ids.includes(id)) ?? [];
  const owner = ownerOf(tx, id);
  return list.slice(0, list.indexOf(id)).filter((other) => ownerOf(tx, other) !== owner).length;
}

/** All records are noted in one statement, however many there are. */
export function noteOwners(tx: Transaction, tableName: string, ids: string[], account: string): void {
  const records = JSON.stringify(ids.map((id) => [newId(), id]));
  const now = localTime();
  tx.run(sql`
    INSERT INTO ${CloudSyncNote}
      (id, created_time, updated_time, kind, table_name, ext_id, account, action, value)
    SELECT value ->> 0, ${now}, ${now}, 'unknown', ${tableName}, value ->> 1, ${account}, '', ''
    FROM json_each(${records})`);
}

/** Notes that the record belongs to the signed-in account. */
export function takeRecord(tx: Transaction, id: string): void {
  const take = madeOnce(tx, 'take a record over', () =>
    tx
      .delete(CloudSyncNote)
      .where(and(isForeign, eq(CloudSyncNote.extId, sql.placeholder('id'))))
      .prepare(),
  );
  take.run({ id });
}

const isOfRemade = eq(CloudSyncNote.kind, 'remade');

/**
 * Called for records that the signed-in account's cloud has sent. If they were another account's here, that
 * account may have changed them, so they are rebuilt from the history.
 */
export function claimRecords(ids: string[]): void {
  const owners = requireHandle('dataSource')
    .update(CloudSyncNote)
    .set({ kind: 'remade' })
    .where(and(isForeign, inArray(CloudSyncNote.extId, ids)))
    .returning({ account: CloudSyncNote.account })
    .all();
  if (owners.length > 0) forgetLeft(owners.map(({ account }) => account));
}

/** Notes that a record was missing here and is rebuilt from the history. */
export function noteRemade(id: string): void {
  insertRow(requireHandle('dataSource'), CloudSyncNote, {
    ...{ id: newId(), kind: 'remade', extId: id, account: new SyncHistory(requireHandle('store')).owner },
    ...{ tableName: '', action: '', value: '' },
  });
}

/** Whether the record is rebuilt from the history alone, which then comes once more. */
export function isRemade(id: string): boolean {
  const database = requireHandle('dataSource');
  const find = madeOnce(database, 'record that is made anew', () => {
    const isIt = eq(CloudSyncNote.extId, sql.placeholder('id'));
    // Notes without an account come from earlier releases, and don't tell whether another account has changed
    // the record.
    const isNamed = ne(CloudSyncNote.account, '');
    return database
      .select({ id: CloudSyncNote.id })
      .from(CloudSyncNote)
      .where(and(isIt, or(isForeign, isOfRemade), isNamed))
      .prepare();
  });
  return find.get({ id }) !== undefined;
}

/**
 * Call this at the end of the history. Gives the records that were rebuilt from it, and removes their notes.
 */
export function takeRemade(): string[] {
  const notes = requireHandle('dataSource').delete(CloudSyncNote).where(isOfRemade);
  const taken = notes.returning({ id: CloudSyncNote.extId }).all();
  return taken.map(({ id }) => id);
}
