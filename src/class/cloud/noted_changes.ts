/** Changes that one sync notes down for the next one. */
import { and, eq, inArray, notInArray, or, type SQL } from 'drizzle-orm';
import { alias } from 'drizzle-orm/sqlite-core';
import { newId, requireHandle } from '../../common/common';
import { isSha256, sha256 } from '../../common/digest';
import { eachInSlices } from '../../common/slices';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { insertRow } from '../database/rows';
import { readLater, storedTexts } from '../secrets/late_texts';
import type { Change, CloudChange } from './change';
import { accountNames, isLegible } from './queue';

const isOfSent = eq(CloudSyncNote.kind, 'sent');
/** Notes of changes that the signed-in account has sent. */
const isSent = () => and(isOfSent, inArray(CloudSyncNote.account, accountNames()));

/**
 * Notes a change that is about to be sent. The service may take it even if its answer never arrives, and then
 * hands it out as if it came from another device. `seq` is its place in the queue.
 */
export function noteSent(change: Change, seq: number | null): void {
  note('sent', { ...change, Value: sha256(change.Value), ServerSeq: seq ?? 0 });
}

/**
 * Finds the changes in a list that this device has sent itself, with their places in the queue. Each note
 * stands for one change, since the same change may be made again. Only a sync writes such notes, so none is
 * added while this runs.
 */
export async function findOwn(changes: CloudChange[]): Promise<Map<CloudChange, number>> {
  const notes = requireHandle('dataSource')
    .select(storedTexts(CloudSyncNote))
    .from(CloudSyncNote)
    .where(isSent())
    .all()
    .map(readLater(CloudSyncNote));
  const sent = new Map<string, number[]>();
  await eachInSlices(notes, ({ tableName, extId, action, value, serverSeq }) => {
    // Earlier versions noted the whole text instead of its digest.
    const text = keyOf(tableName, extId, action, isSha256(value) ? value : sha256(value));
    sent.set(text, [...(sent.get(text) ?? []), serverSeq]);
  });
  // A new device gets the changes of years, and digesting them all would take too long. So only those are
  // compared whose record has a note.
  const records = new Set(notes.map(({ extId }) => extId));
  const own: [CloudChange, number][] = [];
  // From the newest to the oldest, since a history that comes once more may hold the same text from long ago
  // too.
  await eachInSlices(changes.filter(({ ExtId }) => records.has(ExtId)).toReversed(), (change) => {
    const text = keyOf(change.TableName, change.ExtId, change.Action, sha256(change.Value));
    const seq = sent.get(text)?.pop();
    if (seq !== undefined) own.push([change, seq]);
  });
  return new Map(own.toReversed());
}

const keyOf = (...parts: string[]) => JSON.stringify(parts);

/** Call this when the whole list has been read: it has contained every change that the service had taken. */
export function forgetSent(): void {
  requireHandle('dataSource').delete(CloudSyncNote).where(isSent()).run();
}

/** For an account whose cloud has begun anew: numbers that were noted for the old one would be wrong. */
export function forgetNumbered(account = ''): void {
  const database = requireHandle('dataSource');
  const { extId, kind } = CloudSyncNote;
  const foreign = alias(CloudSyncNote, 'foreign');
  const ofOthers = database.select({ id: foreign.extId }).from(foreign).where(eq(foreign.kind, 'unknown'));
  const isOfAccount = and(inArray(kind, ['taken', 'left', 'order']), eq(CloudSyncNote.account, account));
  const isOfRecord = inArray(kind, ['failed', 'missed', 'doubtful', 'ages']);
  forgetSent();
  database
    .delete(CloudSyncNote)
    .where(or(isOfAccount, and(isOfRecord, notInArray(extId, ofOthers))))
    .run();
}

/** Keeps the notes of sent changes for the account that was signed in before, until it comes back. */
export function leaveSentTo(account: string): void {
  requireHandle('dataSource')
    .update(CloudSyncNote)
    .set({ account })
    .where(and(isOfSent, eq(CloudSyncNote.account, '')))
    .run();
}

/** Keeps a change that could not be made, for one more try at the next pull. */
export function noteFailed(change: CloudChange): void {
  note('failed', change);
}

/** Call this when a later change of the record is in place, so that an older one isn't made after it. */
export function forgetFailed({ TableName, ExtId }: Change): void {
  const { tableName, extId, kind } = CloudSyncNote;
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(eq(tableName, TableName), eq(extId, ExtId), eq(kind, 'failed')))
    .run();
}

export const takeFailed = (): CloudChange[] => takeNotes(eq(CloudSyncNote.kind, 'failed'));

/** Keeps a change of a record that is deleted here, in case the record comes back. */
export function noteMissed(change: CloudChange): void {
  note('missed', change);
}

export const takeMissed = (id: string): CloudChange[] =>
  takeNotes(and(eq(CloudSyncNote.kind, 'missed'), eq(CloudSyncNote.extId, id)));

/**
 * Keeps a deletion, with the deleted record. The device that made it didn't know an own change yet, which may
 * need the record.
 */
export function noteDoubtful(deletion: CloudChange, record: object): void {
  note('doubtful', { ...deletion, Value: JSON.stringify({ deletion: deletion.Value, record }) });
}

export const takeDoubtful = (): { deletion: CloudChange; record: object }[] =>
  takeNotes(eq(CloudSyncNote.kind, 'doubtful')).map((note) => {
    const { deletion, record } = JSON.parse(note.Value);
    return { deletion: { ...note, Value: deletion }, record };
  });

function takeNotes(which: SQL | undefined): CloudChange[] {
  const database = requireHandle('dataSource');
  const notes = database.select().from(CloudSyncNote).where(which).orderBy(CloudSyncNote.serverSeq).all();
  if (notes.length > 0) database.delete(CloudSyncNote).where(which).run();
  return notes.filter(isLegible).map((one) => ({
    ServerSeq: one.serverSeq,
    ExtId: one.extId,
    TableName: one.tableName,
    Action: one.action,
    Value: one.value,
  }));
}

function note(kind: 'sent' | 'failed' | 'missed' | 'doubtful', change: CloudChange): void {
  insertRow(requireHandle('dataSource'), CloudSyncNote, {
    id: newId(),
    kind,
    tableName: change.TableName,
    extId: change.ExtId,
    action: change.Action,
    value: change.Value,
    serverSeq: change.ServerSeq,
  });
}
