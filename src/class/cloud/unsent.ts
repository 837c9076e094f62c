/** What has been done to a record here and not been sent yet, and how it gives way to changes from elsewhere. */
import { and, eq, inArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { withCompanions } from '../../rules/changed_fields';
import { SETTING_RULES } from '../../rules/settings';
import { type Change, changeOf, fieldsOf, namedFields } from './change';
import { isLegible, isShared, isWaiting, type QueuedChange, waitingChanges, written } from './queue';
import { restoreChange } from './restore';
import { findRecord } from './synced_records';
import { withoutGone } from './taken_login';
import { toCloud } from './traveling_form';

/** Whatever the table: groups move under the name of the records that they hold, and no id is used twice. */
const unsentOf = ({ ExtId }: Change) => and(eq(CloudSync.extId, ExtId), isWaiting());

export const unsentChanges = (change: Change): Change[] => unsentRows(change).map(changeOf);

const unsentRows = ({ ExtId }: Change): QueuedChange[] => waitingChanges(requireHandle('dataSource'), ExtId);

/** Makes it anew where others have changed the records. What a deletion has taken from others goes ahead of it. */
export function repeatUnsent(ids: string[]): void {
  const unsent = ids.flatMap((id) => waitingChanges(requireHandle('dataSource'), id));
  const inOrder = unsent.toSorted((one, other) => (one.seq ?? 0) - (other.seq ?? 0));
  for (const change of inOrder) restoreChange(changeOf(change));
}

/** All that is still to be sent of a deleted record but what was changed before. */
export function withdrawDeletion(change: Change): void {
  const isIt = and(unsentOf(change), eq(CloudSync.action, 'delete'));
  requireHandle('dataSource').delete(CloudSync).where(isIt).run();
}

function dropUnsent(change: Change): void {
  requireHandle('dataSource').delete(CloudSync).where(unsentOf(change)).run();
}

/** What is deleted here may come back, since others use it, and must not need a login or a way there that is gone. */
function letGoOf(gone: Change): void {
  if (!isShared(gone.TableName) || findRecord(gone.ExtId)) return;
  const database = requireHandle('dataSource');
  const deletions = database
    .select({ id: CloudSync.extId })
    .from(CloudSync)
    .where(and(eq(CloudSync.action, 'delete'), isWaiting()));
  const updates = database
    .select()
    .from(CloudSync)
    .where(and(eq(CloudSync.action, 'update'), isWaiting(), inArray(CloudSync.extId, deletions)));
  for (const { id, value } of updates.all().filter(isLegible)) {
    const isRow = eq(CloudSync.id, id);
    const left = JSON.stringify(withoutGone(JSON.parse(value), gone));
    if (left === undefined) database.delete(CloudSync).where(isRow).run();
    else if (left !== value) database.update(CloudSync).set({ value: left }).where(isRow).run();
  }
}

/** A change from elsewhere has been made here. It wins over what has not been sent yet, field by field. */
export function giveWay(change: Change): void {
  if (change.Action === 'delete') {
    dropUnsent(change);
    letGoOf(change);
  }
  const database = requireHandle('dataSource');
  const settled = fieldsOf(change);
  for (const row of unsentRows(change)) {
    const unsent = changeOf(row);
    const fields = fieldsOf(unsent);
    const left = withCompanions(
      fields,
      fields.filter((name) => !settled.includes(name)),
    );
    const isRow = eq(CloudSync.id, row.id);
    // Whoever lacks the record gets it by no other change.
    const isStillMissing = row.action === 'insert' && change.Action !== 'insert';
    if (left.length === 0 && !isStillMissing) database.delete(CloudSync).where(isRow).run();
    else if (row.action !== 'move') {
      const value = withSaved(JSON.parse(row.value), namedFields(unsent) ? left : undefined);
      database.update(CloudSync).set(written(row.action, value)).where(isRow).run();
    }
  }
}

/** Earlier versions take over the whole record that a change holds, so it must hold the newest one. */
export function withSaved(value: { id: string }, changed: string[] | undefined): object {
  // A record that has stood in no group doesn't name one.
  const saved = Object.entries(readSaved(value.id)).filter(([name]) => name in value || name === 'groupId');
  return { ...value, ...Object.fromEntries(saved), changed };
}

function readSaved(id: string): object {
  if (SETTING_RULES.has(id)) return { value: requireHandle('store').get(id) };
  const record = findRecord(id);
  return record ? toCloud(record.table, record.value) : {};
}
