/** The changes that one sync remembers for the next one. */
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
/** By the account of now. */
const isSent = () => and(isOfSent, inArray(CloudSyncNote.account, accountNames()));

/**
 * A change is about to go out. The service may take it even when its answer never arrives, and shows it to
 * us as if it were somebody else's. `seq` is its place in the queue.
 */
export function noteSent(change: Change, seq: number | null): void {
  note('sent', { ...change, Value: sha256(change.Value), ServerSeq: seq ?? 0 });
}

/**
 * Those of the changes that are our own, with their places in the queue. Each note stands for one, since the same change
 * may be made again. Only a sync writes such notes, so nobody adds one between the slices.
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
    // Earlier versions have noted the whole text.
    const text = keyOf(tableName, extId, action, isSha256(value) ? value : sha256(value));
    sent.set(text, [...(sent.get(text) ?? []), serverSeq]);
  });
  // A new device gets the changes of years, whose texts nobody has the time to compare.
  const records = new Set(notes.map(({ extId }) => extId));
  const own: [CloudChange, number][] = [];
  // The last one first: whoever gets the history once more finds the same text there from long ago, too.
  await eachInSlices(changes.filter(({ ExtId }) => records.has(ExtId)).toReversed(), (change) => {
    const text = keyOf(change.TableName, change.ExtId, change.Action, sha256(change.Value));
    const seq = sent.get(text)?.pop();
    if (seq !== undefined) own.push([change, seq]);
  });
  return new Map(own.toReversed());
}

const keyOf = (...parts: string[]) => JSON.stringify(parts);

/** Whatever the service had taken has been shown by now. */
export function forgetSent(): void {
  requireHandle('dataSource').delete(CloudSyncNote).where(isSent()).run();
}

/** The account's cloud has begun anew: what earlier syncs have noted of the old one would be wrong there. */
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

/** Another account is signed in. What the one before has sent shows when that comes back. */
export function leaveSentTo(account: string): void {
  requireHandle('dataSource')
    .update(CloudSyncNote)
    .set({ account })
    .where(and(isOfSent, eq(CloudSyncNote.account, '')))
    .run();
}

/** A change that could not be applied gets one more try at the next pull. */
export function noteFailed(change: CloudChange): void {
  note('failed', change);
}

/** A later change of the record is in place: an older one must not come after it. */
export function forgetFailed({ TableName, ExtId }: Change): void {
  const { tableName, extId, kind } = CloudSyncNote;
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(eq(tableName, TableName), eq(extId, ExtId), eq(kind, 'failed')))
    .run();
}

export const takeFailed = (): CloudChange[] => takeNotes(eq(CloudSyncNote.kind, 'failed'));

/** A change of what is deleted here counts once more if that comes back. */
export function noteMissed(change: CloudChange): void {
  note('missed', change);
}

export const takeMissed = (id: string): CloudChange[] =>
  takeNotes(and(eq(CloudSyncNote.kind, 'missed'), eq(CloudSyncNote.extId, id)));

/** Deleted by others who hadn't heard of an own change yet, which may need the record. */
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
