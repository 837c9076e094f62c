import {
  and,
  asc,
  eq,
  getTableColumns,
  gt,
  inArray,
  like,
  max,
  ne,
  notExists,
  or,
  type Placeholder,
  sql,
} from 'drizzle-orm';
import { alias, type SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { common, newId, requireHandle } from '../../common/common';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { CloudSync } from '../../entity/cloud_sync';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { changedFields } from '../../rules/changed_fields';
import { madeOnce } from '../database/made_once';
import { endsTransaction, type Transaction } from '../database/open';
import { insertRow } from '../database/rows';
import { isLocked, whenUnlocked } from '../secrets/keys';
import type { JsonStore } from '../storage/json_store';
import { type ChangeTimes, changeOf, fieldsIn, joinedTimes, withWhole } from './change';
import { SyncHistory } from './history';
import { isForeign, noteOwners, ownerOf } from './record_owners';
import type { SyncedTable } from './synced_records';
import { toCloud } from './traveling_form';

export type SyncAction = 'insert' | 'update' | 'delete' | 'move' | 'config';

export const SyncState = { Pending: 0, Synced: 1, Failed: 2 } as const;

/** Matches changes that still have to be sent, for the signed-in account unless others are given. */
export function isWaiting(
  { synced, account }: Record<'synced' | 'account', SQLiteColumn> = CloudSync,
  accounts: (string | Placeholder)[] = accountNames(),
) {
  // The number is written into the statement, since SQLite uses the partial index of waiting changes only
  // then.
  return and(sql`${synced} = ${sql.raw(`${SyncState.Pending}`)}`, inArray(account, accounts));
}

/**
 * The two values of the `account` column under which an account's changes wait; the signed-in one's without
 * an argument.
 */
export function accountNames(other?: string): [string, string] {
  const { owner = '' } = new SyncHistory(requireHandle('store'));
  return other ? [other, other] : ['', owner];
}

/**
 * Called before another account is signed in. Changes that haven't been sent may hold passwords, so they wait
 * for the account that they were made for.
 */
export function leaveQueueTo(account: string): void {
  requireHandle('dataSource')
    .update(CloudSync)
    .set({ account })
    .where(and(eq(CloudSync.synced, SyncState.Pending), eq(CloudSync.account, '')))
    .run();
}

/** Fields that aren't synced: each installation has its own current AI provider. */
const OWN_FIELDS: { [Table in SyncedTable]?: Record<string, undefined> } = {
  ai_provider: { enabled: undefined },
};

export type QueuedChange = typeof CloudSync.$inferSelect;

/** Installations whose first snapshot has begun. From then on changes are queued behind it. */
const begun = new WeakSet<JsonStore>();

export const beginQueue = () => begun.add(requireHandle('store'));

/**
 * Queues a change of a synced record for the cloud, in the transaction that makes the change. Before the
 * first snapshot nothing is queued, since that takes in every record anyway. An error while queueing is only
 * logged, because the change itself must stand. Only a full disk takes back both.
 */
export function addQueue<T extends { id: string }>(
  table: SyncedTable,
  action: SyncAction,
  value: T,
  tx: Transaction | null,
): void {
  queueWithin(tx, (inner) => queueChange(inner, table, action, value));
}

function queueWithin(tx: Transaction | null, queue: (inner: Transaction) => void): void {
  const isWithin = common.dataSource?.$client.inTransaction;
  try {
    const store = requireHandle('store');
    if (store.get('cloud.sync.initialized') !== 1 && !begun.has(store)) return;
    // A few settings can be changed on the lock screen; they are queued after the unlock.
    if (isLocked()) return void whenUnlocked().then(() => queueWithin(null, queue));
    (tx ?? requireHandle('dataSource')).transaction(queue);
  } catch (error) {
    const database = common.dataSource;
    if (isWithin && database && endsTransaction(database, error))
      throw new CodedError(say('DISK_FULL'), 'SQLITE_FULL');
    console.error('cloud sync queue error:', error);
  }
}

/**
 * Queues the change of a saved record that was `before` and is `after` now. The whole record is sent, since
 * earlier versions take it over as it is. The fields that have changed are named, since the others may have
 * been changed elsewhere. `following` names the fields of a change that only follows from another record's
 * change, and so gives way to what people change.
 */
export function queueUpdate<T extends { id: string }>(
  tx: Transaction,
  table: SyncedTable,
  before: object,
  after: T,
  following?: string[],
): void {
  const own = OWN_FIELDS[table];
  const changed = following ?? changedFields({ ...before, ...own }, { ...after, ...own });
  if (changed.length > 0)
    addQueue(table, 'update', { ...after, changed, ...(following && { changedAt: {} }) }, tx);
}

/** With `seq` the change goes ahead of those that are queued already. */
export function queueChange<T extends { id: string; changed?: string[]; changedAt?: ChangeTimes }>(
  tx: Transaction,
  table: SyncedTable,
  action: SyncAction,
  value: T,
  seq?: number,
): void {
  const other = otherAccount(tx, table, action, value);
  let { changed, changedAt = timesNow(action, value) } = value;
  if (action === 'delete' && isShared(table)) keepChanges(tx, value.id, accountNames(other));
  // Earlier changes that the new one makes pointless are removed from the queue.
  if (action !== 'insert' && seq === undefined) {
    const [name, otherName] = accountNames(other);
    const pointless = deletePointless(tx, table, action).all({ id: value.id, name, otherName });
    for (const earlier of pointless.filter(isLegible)) {
      const before: { changed?: string[]; changedAt?: ChangeTimes } = JSON.parse(earlier.value);
      changed = before.changed && changed && [...new Set([...before.changed, ...changed])];
      changedAt = changedAt && { ...before.changedAt, ...changedAt };
    }
  }
  const change = { ...toCloud(table, value), ...OWN_FIELDS[table], changed, changedAt };
  putChange(tx, table, action, change, other, seq);
}

/**
 * The time of the change for each of its fields. New records and deletions need none, since there is nothing
 * to compare them with.
 */
function timesNow(action: SyncAction, value: { id: string; changed?: string[] }): ChangeTimes | undefined {
  if (action === 'delete' || (action === 'insert' && !value.changed)) return undefined;
  const now = Date.now();
  return Object.fromEntries(fieldsIn(action, value).map((name) => [name, now]));
}

/** Queues a record that has been saved here before as a new one, for the account that it belongs to. */
export function queueSaved<T extends { id: string }>(
  tx: Transaction,
  table: SyncedTable,
  record: T,
  seq?: number,
): void {
  const change = { ...toCloud(table, record), ...OWN_FIELDS[table] };
  putChange(tx, table, 'insert', change, ownerOf(tx, record.id), seq);
}

function putChange(
  tx: Transaction,
  table: SyncedTable,
  action: SyncAction,
  value: { id: string },
  account?: string,
  seq = lastSeq(tx) + 1,
): void {
  insertRow(tx, CloudSync, {
    id: newId(),
    tableName: table,
    extId: value.id,
    action,
    ...written(action, value),
    synced: SyncState.Pending,
    account,
    seq,
  });
}

export function lastSeq(tx: Transaction): number {
  const find = madeOnce(tx, 'last queued change', () =>
    tx
      .select({ seq: max(CloudSync.seq) })
      .from(CloudSync)
      .prepare(),
  );
  return find.get()?.seq ?? 0;
}

/**
 * The columns of a queued change that hold its value. For moves the outline is empty, since they hold nothing
 * but a place anyway.
 */
export function written(action: string, given: object & Outlined) {
  const value =
    action === 'config' && given.changed ? { ...given, changed: withWhole(given.changed) } : given;
  const { groupId, parentId, changed, changedAt } = value;
  return {
    value: JSON.stringify(value),
    outline: action === 'move' ? null : JSON.stringify({ groupId, parentId, changed, changedAt }),
  };
}

interface Outlined {
  groupId?: unknown;
  parentId?: unknown;
  changed?: string[];
  changedAt?: ChangeTimes;
}

/**
 * Whether hosts may refer to records of this table. If a host has come to use such a record elsewhere, the
 * record outlives its deletion, with its last values.
 */
export const isShared = (table: string): boolean =>
  ['terminal_credential', 'proxy', 'terminal'].includes(table);

/**
 * Changes of a shared record are sent before its deletion. If some of them wait as part of a new insertion,
 * that is turned into an update.
 */
function keepChanges(tx: Transaction, id: string, accounts: [string, string]): void {
  const waiting = waitingChanges(tx, id, accounts).filter(({ action }) =>
    ['insert', 'update'].includes(action),
  );
  const changed = new Set(waiting.flatMap(({ value }): string[] => JSON.parse(value).changed ?? []));
  const last = waiting.at(-1);
  if (!last || changed.size === 0 || waiting.every(({ action }) => action === 'update')) return;
  const changedAt = joinedTimes(waiting.map(changeOf));
  const value = { ...JSON.parse(last.value), changed: [...changed], changedAt };
  const update = { action: 'update', ...written('update', value) };
  tx.update(CloudSync).set(update).where(eq(CloudSync.id, last.id)).run();
}

function deletePointless(tx: Transaction, table: SyncedTable, action: SyncAction) {
  const kind = isShared(table) ? ' of a shared one' : '';
  return madeOnce(tx, `delete what is pointless after ${action}${kind}`, () => {
    const accounts = [sql.placeholder('name'), sql.placeholder('otherName')];
    const isSame = and(eq(CloudSync.extId, sql.placeholder('id')), isWaiting(CloudSync, accounts));
    // Updates of shared records are still sent, before the deletion.
    const isNoUpdate = isShared(table) ? ne(CloudSync.action, 'update') : undefined;
    const isReplaced = () =>
      and(eq(CloudSync.action, action), notExists(laterDependent(tx, accounts, action)));
    return tx
      .delete(CloudSync)
      .where(and(isSame, action === 'delete' ? isNoUpdate : isReplaced()))
      .returning({ value: CloudSync.value })
      .prepare();
  });
}

/**
 * The account that a change is for, or undefined for the signed-in one. A new record that refers to another
 * account's record belongs to that account too.
 */
function otherAccount(
  tx: Transaction,
  table: SyncedTable,
  action: SyncAction,
  value: { id: string; changed?: string[] },
): string | undefined {
  const owner = ownerOf(tx, value.id);
  const isNew = action === 'insert' && !value.changed;
  if (owner !== undefined || !isNew) return owner;
  for (const id of namedRecords(value)) {
    const account = ownerOf(tx, id);
    if (account === undefined) continue;
    noteOwners(tx, table, [value.id], account);
    return account;
  }
  return undefined;
}

/**
 * Finds later changes that need the earlier one to be sent. A record may have left a group before the group
 * was deleted, or other devices would delete it too. And later moves have counted their places with the
 * record where it was.
 */
function laterDependent(tx: Transaction, accounts: Placeholder[], action: SyncAction) {
  const later = alias(CloudSync, 'later');
  const isGroupDeletion = and(eq(later.action, 'delete'), like(later.tableName, '%_group'));
  const isMove = and(eq(later.action, 'move'), eq(later.tableName, CloudSync.tableName));
  return tx
    .select({ id: later.id })
    .from(later)
    .where(
      and(
        gt(later.seq, CloudSync.seq),
        isWaiting(later, accounts),
        action === 'move' ? or(isGroupDeletion, isMove) : isGroupDeletion,
      ),
    );
}

/**
 * Queues a deletion for each record that went with its group, since elsewhere the record may be in another
 * group.
 */
export function queueDeletions(
  tx: Transaction,
  table: SyncedTable,
  ids: string[],
  tell: (id: string) => object = () => ({}),
): void {
  queueWithin(tx, (inner) => {
    const special = new Set([
      ...foreignAmong(inner, ids),
      ...(isShared(table) ? changedAmong(inner, ids) : []),
    ]);
    const others = ids.filter((id) => !special.has(id));
    // Most of what may be thousands of records needs no look of its own, so their changes are removed at
    // once.
    const isReplaced = isShared(table) ? ne(CloudSync.action, 'update') : undefined;
    inner
      .delete(CloudSync)
      .where(and(isAmong(CloudSync.extId, others), isWaiting(), isReplaced))
      .run();
    for (const id of ids) {
      if (special.has(id)) queueChange(inner, table, 'delete', { id, ...tell(id) });
      else putChange(inner, table, 'delete', { id, ...tell(id) });
    }
  });
}

/** All ids go as one parameter, so there may be any number of them. */
const isAmong = (column: SQLiteColumn, ids: string[]) =>
  sql`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;

function foreignAmong(tx: Transaction, ids: string[]): string[] {
  const { extId } = CloudSyncNote;
  const notes = tx
    .select({ id: extId })
    .from(CloudSyncNote)
    .where(and(isForeign, isAmong(extId, ids)));
  return notes.all().map(({ id }) => id);
}

/**
 * The records for which `keepChanges` may have something to keep. Changes that earlier versions have queued
 * don't tell, so they count.
 */
function changedAmong(tx: Transaction, ids: string[]): string[] {
  const { extId, action, outline } = CloudSync;
  const isChange = sql`${action} IN ('insert', 'update') AND (${outline} IS NULL OR ${outline} ->> 'changed' IS NOT NULL)`;
  const records = tx
    .select({ id: extId })
    .from(CloudSync)
    .where(and(isAmong(extId, ids), isWaiting()))
    .groupBy(extId)
    .having(sql`max(${action} = 'insert') AND max(${isChange})`);
  return records.all().map(({ id }) => id);
}

/**
 * The changes of one record that still have to be sent, the oldest first. The statement is kept, since this
 * runs several times for each change that arrives.
 */
export function waitingChanges(tx: Transaction, id: string, accounts = accountNames()): QueuedChange[] {
  const find = madeOnce(tx, 'waiting changes of a record', () => {
    const isWaitingHere = isWaiting(CloudSync, [sql.placeholder('name'), sql.placeholder('otherName')]);
    return tx
      .select()
      .from(CloudSync)
      .where(and(eq(CloudSync.extId, sql.placeholder('id')), isWaitingHere))
      .orderBy(CloudSync.seq)
      .prepare();
  });
  const [name, otherName] = accounts;
  return find.all({ id, name, otherName }).filter(isLegible);
}

export function queuedDeletions(): QueuedChange[] {
  return requireHandle('dataSource')
    .select()
    .from(CloudSync)
    .where(and(isWaiting(), eq(CloudSync.action, 'delete')))
    .orderBy(asc(CloudSync.seq))
    .all()
    .filter(isLegible);
}

/** The ids of records that still have to be sent as new ones, the oldest first. */
export function queuedInsertions(): string[] {
  const { extId, action, seq } = CloudSync;
  const insertions = requireHandle('dataSource')
    .select({ extId })
    .from(CloudSync)
    .where(and(isWaiting(), eq(action, 'insert')))
    .orderBy(asc(seq));
  return insertions.all().map((row) => row.extId);
}

/**
 * All changes that still have to be sent, with only the part of their values that lists are made of:
 * deciphering thousands of whole records takes long.
 */
export function queuedPlaces(): QueuedChange[] {
  const { outline, value } = CloudSync;
  return requireHandle('dataSource')
    .select({ ...getTableColumns(CloudSync), value: sql`coalesce(${outline}, ${value})`.mapWith(value) })
    .from(CloudSync)
    .where(isWaiting())
    .orderBy(asc(CloudSync.seq))
    .all()
    .filter(isLegible);
}

/** The row ids of all changes that still have to be sent, to be read one by one with `findQueued`. */
export function queuedRows(): string[] {
  const { id, seq } = CloudSync;
  const rows = requireHandle('dataSource')
    .select({ id })
    .from(CloudSync)
    .where(isWaiting())
    .orderBy(asc(seq));
  return rows.all().map((row) => row.id);
}

/** A queued change by its row id; undefined when a later change has made it pointless. */
export function findQueued(row: string): QueuedChange | undefined {
  const isRow = and(eq(CloudSync.id, row), isWaiting());
  return requireHandle('dataSource').select().from(CloudSync).where(isRow).get();
}

/** False for a change that can't be decrypted any more. Such changes must not hold up the others. */
export const isLegible = ({ value }: { value: string }): boolean => value !== '';

/** The number of the newest change that still has to be sent; undefined when there is none. */
export function newestUnsent(): number | undefined {
  const newest = requireHandle('dataSource')
    .select({ seq: max(CloudSync.seq) })
    .from(CloudSync)
    .where(isWaiting());
  return newest.get()?.seq ?? undefined;
}

/**
 * The ids in a change or a record: its own, and those of the records that it refers to. Other texts are among
 * them.
 */
export function namedRecords(value: object): string[] {
  return Object.values(value).filter((member) => typeof member === 'string' && member !== '');
}

/**
 * Finds the row by its own id, since a newer change of the record may have taken the number of the older one.
 * The row stays, because new changes are numbered after it, but its value with the passwords is emptied.
 */
export function markSent({ id }: QueuedChange): void {
  requireHandle('dataSource')
    .update(CloudSync)
    .set({ synced: SyncState.Synced, value: '' })
    .where(eq(CloudSync.id, id))
    .run();
}

/**
 * Marks a waiting change as sent after the service has handed it out: the service had taken it, and its
 * answer never arrived. For notes of earlier versions, which lack the place in the queue, `seq` is 0.
 */
export function markTaken(extId: string, seq: number, value: string): void {
  const waiting = waitingChanges(requireHandle('dataSource'), extId);
  const row = waiting.find((one) => one.value === value && (seq === 0 || one.seq === seq));
  if (row) markSent(row);
}

/** Empties the values of changes that have been sent, which earlier releases kept. */
export function emptySentChanges(tx: Transaction): void {
  tx.update(CloudSync).set({ value: '' }).where(eq(CloudSync.synced, SyncState.Synced)).run();
}
