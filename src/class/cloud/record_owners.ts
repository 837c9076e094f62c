/**
 * Whose records are whose. What is saved while an account is signed in, or arrives from it, belongs to that account,
 * and no other one learns of it. Noted are only the records that don't belong to the account of now.
 */
import { and, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { localTime } from '../../common/local_time';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { insertRow } from '../database/rows';
import { listsOf, type Places } from '../ordered_tree/places';
import { forgetLeft, SyncHistory } from './history';

/** Earlier releases have noted records of another account without saying of which. */
const UNNAMED = 'unnamed';

export const isForeign = eq(CloudSyncNote.kind, 'unknown');

/** The other account that the record belongs to; undefined for a record of the account of now. */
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
 * How many records of other accounts stand ahead of one that has been moved. The devices of its own account lack them,
 * and count without them.
 */
export function countForeignAhead(tx: Transaction, places: Places, id: string): number {
  if (!tx.select({ id: CloudSyncNote.id }).from(CloudSyncNote).where(isForeign).limit(1).get()) return 0;
  const lists = listsOf(tx, places).map((list) => list.map(({ record }) => record));
  const list = lists.find((ids) => ids.includes(id)) ?? [];
  const owner = ownerOf(tx, id);
  return list.slice(0, list.indexOf(id)).filter((other) => ownerOf(tx, other) !== owner).length;
}

/** In one statement, however many there are. */
export function noteOwners(tx: Transaction, tableName: string, ids: string[], account: string): void {
  const records = JSON.stringify(ids.map((id) => [newId(), id]));
  const now = localTime();
  tx.run(sql`
    INSERT INTO ${CloudSyncNote}
      (id, created_time, updated_time, kind, table_name, ext_id, account, action, value)
    SELECT value ->> 0, ${now}, ${now}, 'unknown', ${tableName}, value ->> 1, ${account}, '', ''
    FROM json_each(${records})`);
}

/** It belongs to the account of now. */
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

/** The account of now has sent them itself. They may still be as the other one has changed them, and are made anew. */
export function claimRecords(ids: string[]): void {
  const owners = requireHandle('dataSource')
    .update(CloudSyncNote)
    .set({ kind: 'remade' })
    .where(and(isForeign, inArray(CloudSyncNote.extId, ids)))
    .returning({ account: CloudSyncNote.account })
    .all();
  if (owners.length > 0) forgetLeft(owners.map(({ account }) => account));
}

/** Of a record that has been missing here. */
export function noteRemade(id: string): void {
  insertRow(requireHandle('dataSource'), CloudSyncNote, {
    ...{ id: newId(), kind: 'remade', extId: id, account: new SyncHistory(requireHandle('store')).owner },
    ...{ tableName: '', action: '', value: '' },
  });
}

/** Whether a history that comes once more has all to say about the record. */
export function isRemade(id: string): boolean {
  const database = requireHandle('dataSource');
  const find = madeOnce(database, 'record that is made anew', () => {
    const isIt = eq(CloudSyncNote.extId, sql.placeholder('id'));
    // Of those without a name nobody knows whether another account has changed them.
    const isNamed = ne(CloudSyncNote.account, '');
    return database
      .select({ id: CloudSyncNote.id })
      .from(CloudSyncNote)
      .where(and(isIt, or(isForeign, isOfRemade), isNamed))
      .prepare();
  });
  return find.get({ id }) !== undefined;
}

/** At the end of the history: those that it has made anew. */
export function takeRemade(): string[] {
  const notes = requireHandle('dataSource').delete(CloudSyncNote).where(isOfRemade);
  const taken = notes.returning({ id: CloudSyncNote.extId }).all();
  return taken.map(({ id }) => id);
}
