/** The changes that one sync remembers for the next one. */
import { and, eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { insertRow } from '../database/rows';

/** A change as the cloud service numbers it and gives it out. */
export interface CloudChange {
  ServerSeq: number;
  ExtId: string;
  TableName: string;
  Action: string;
  /** The change as JSON text. */
  Value: string;
}

type Change = Omit<CloudChange, 'ServerSeq'>;

/** The service has taken a change of ours, and will show it to us once as if it were somebody else's. */
export function noteAccepted(change: Change): void {
  note('accepted', { ...change, ServerSeq: 0 });
}

/** Whether this change is one of our own; each note serves once, since the same change may be made again. */
export function takeAccepted(change: Change): boolean {
  const database = requireHandle('dataSource');
  const found = database
    .select()
    .from(CloudSyncNote)
    .where(and(ofRecord(change), eq(CloudSyncNote.kind, 'accepted'), eq(CloudSyncNote.action, change.Action)))
    .all()
    .find(({ value }) => value === change.Value);
  if (found) database.delete(CloudSyncNote).where(eq(CloudSyncNote.id, found.id)).run();
  return found !== undefined;
}

export function forgetAccepted(): void {
  requireHandle('dataSource').delete(CloudSyncNote).where(eq(CloudSyncNote.kind, 'accepted')).run();
}

/** A change that could not be applied gets one more try at the next pull. */
export function noteFailed(change: CloudChange): void {
  note('failed', change);
}

/** A later change of the record is in place: an older one must not come after it. */
export function forgetFailed(change: Change): void {
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(ofRecord(change), eq(CloudSyncNote.kind, 'failed')))
    .run();
}

export function takeFailed(): CloudChange[] {
  return requireHandle('dataSource').transaction((tx) => {
    const failed = eq(CloudSyncNote.kind, 'failed');
    const notes = tx.select().from(CloudSyncNote).where(failed).orderBy(CloudSyncNote.serverSeq).all();
    tx.delete(CloudSyncNote).where(failed).run();
    return notes.map((one) => ({
      ServerSeq: one.serverSeq,
      ExtId: one.extId,
      TableName: one.tableName,
      Action: one.action,
      Value: one.value,
    }));
  });
}

const ofRecord = ({ TableName, ExtId }: Change) =>
  and(eq(CloudSyncNote.tableName, TableName), eq(CloudSyncNote.extId, ExtId));

function note(kind: 'accepted' | 'failed', change: CloudChange): void {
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
