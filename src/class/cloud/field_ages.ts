/**
 * Notes when the cloud has got each field of the records that hosts refer to (logins, proxies, jump hosts).
 * When one device deletes such a record while others use or change it, several of them send it again. The
 * newest value of each field then wins, whichever device was first.
 */
import { and, eq, inArray, notInArray, or, type Placeholder, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { recordFields } from '../../rules/changed_fields';
import { madeOnce } from '../database/made_once';
import { insertRow } from '../database/rows';
import { type Change, type ChangeTimes, type CloudChange, fieldsOf, namedFields } from './change';
import { addQueue, isShared, isWaiting } from './queue';
import { findRecord, syncedKinds } from './synced_records';
import { unsentChanges, withSaved } from './unsent';

/**
 * For each field, the number of the change that has brought it. Fields that nobody has changed are missing.
 */
type Ages = Record<string, number>;

/**
 * `ages` are numbers of changes in the cloud, `times` the moments at which people made the changes (see
 * `timesOf`).
 */
type Kind = 'ages' | 'times';

const fieldNote = (id: string | Placeholder, kind: Kind) =>
  and(eq(CloudSyncNote.kind, kind), eq(CloudSyncNote.extId, id));

function agesOf(id: string, kind: Kind = 'ages'): Ages {
  const database = requireHandle('dataSource');
  const find = madeOnce(database, `${kind} of fields`, () =>
    database
      .select({ value: CloudSyncNote.value })
      .from(CloudSyncNote)
      .where(fieldNote(sql.placeholder('id'), kind))
      .prepare(),
  );
  const note = find.get({ id });
  return note?.value ? JSON.parse(note.value) : {};
}

/** When each field was last changed by a person, as far as the cloud has told. */
export const knownTimes = (id: string): ChangeTimes => agesOf(id, 'times');

const forgetAges = (id: string, kind: Kind = 'ages') =>
  requireHandle('dataSource').delete(CloudSyncNote).where(fieldNote(id, kind)).run();

/**
 * Called at the end of a merge, when it is known which deleted records others still need. Notes stay for
 * records whose changes still have to be sent.
 */
export function forgetDeleted(): void {
  const database = requireHandle('dataSource');
  const { extId, kind } = CloudSyncNote;
  const isGone = syncedKinds.flatMap(([, { entity }]) =>
    entity ? notInArray(extId, database.select({ id: entity.id }).from(entity)) : [],
  );
  const waiting = database.select({ id: CloudSync.extId }).from(CloudSync).where(isWaiting());
  const isOfDeleted = or(eq(kind, 'missed'), and(inArray(kind, ['ages', 'times']), ...isGone));
  database
    .delete(CloudSyncNote)
    .where(and(isOfDeleted, notInArray(extId, waiting)))
    .run();
}

/** Call this once the change is in place, or known to be. */
export function noteAges(change: CloudChange): void {
  const { TableName, ExtId, Action, Value, ServerSeq } = change;
  // A deleted record keeps its notes: if it is needed again, its fields are as old as they were.
  if (Action === 'delete' || !findRecord(ExtId)) return;
  const { ages = {}, changedAt }: { ages?: Ages; changedAt?: ChangeTimes } = JSON.parse(Value);
  if (changedAt) addAges(change, 'times', changedAt);
  // A new record has the same fields on every device, so there is nothing to compare.
  const isNew = Action === 'insert' && !namedFields(change);
  if (!isShared(TableName) || Action === 'move' || isNew) return;
  const brought = Object.fromEntries(fieldsOf(change).map((name) => [name, ServerSeq]));
  addAges(change, 'ages', { ...brought, ...ages });
}

function addAges({ TableName, ExtId }: CloudChange, kind: Kind, ages: Ages): void {
  const now = { ...agesOf(ExtId, kind), ...ages };
  forgetAges(ExtId, kind);
  insertRow(requireHandle('dataSource'), CloudSyncNote, {
    ...{ id: newId(), kind, tableName: TableName, extId: ExtId },
    ...{ action: '', value: JSON.stringify(now) },
  });
}

/** A record that is sent again after a deletion goes out as it is now, and tells how old its fields are. */
export function withAges(change: Change): Change {
  const changed = change.Action === 'insert' ? namedFields(change) : undefined;
  if (!changed) return change;
  const ages = Object.entries(agesOf(change.ExtId)).filter(([name]) => !changed.includes(name));
  const value = { ...withSaved(JSON.parse(change.Value), changed), ages: Object.fromEntries(ages) };
  return { ...change, Value: JSON.stringify(value) };
}

/**
 * For a change that brings back a record which still exists here: adds the fields that are newer there to its
 * changed fields. Answers true when fields are newer here; then call `sendAgain`, so that the other devices
 * get them.
 */
export function meetReturned(change: CloudChange): boolean {
  const { ages, changed = [], ...value }: { ages?: Ages; changed?: string[] } = JSON.parse(change.Value);
  if (!ages) return false;
  if (!findRecord(change.ExtId)) {
    forgetAges(change.ExtId);
    return false;
  }
  const here = agesOf(change.ExtId);
  const newer = Object.entries(ages).filter(([name, age]) => age > (here[name] ?? 0));
  change.Value = JSON.stringify({
    ...value,
    changed: [...changed, ...newer.map(([name]) => name)],
    ages: Object.fromEntries(newer),
  });
  return Object.entries(here).some(([name, age]) => age > (ages[name] ?? 0) && !changed.includes(name));
}

/**
 * For a record that another account has changed here: the change then sets all fields, except those that
 * still have to be sent from here.
 */
export function replaceReturned(change: CloudChange): void {
  forgetAges(change.ExtId);
  const changed = namedFields(change);
  if (!changed) return;
  const unsent = unsentChanges(change).flatMap(fieldsOf);
  const value = JSON.parse(change.Value);
  const others = recordFields(value).filter((name) => !unsent.includes(name));
  change.Value = JSON.stringify({ ...value, changed: [...new Set([...changed, ...others])] });
}

export function sendAgain(change: Change): void {
  const saved = findRecord(change.ExtId);
  const isWaiting = unsentChanges(change).some(({ Action }) => Action === 'insert');
  if (saved && !isWaiting) addQueue(saved.table, 'insert', { ...saved.value, changed: [] }, null);
}
