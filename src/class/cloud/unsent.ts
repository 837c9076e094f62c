/**
 * Changes of records that were made here and not sent yet, and how they give way to changes from elsewhere.
 */
import { and, eq, ne, notInArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { Terminal } from '../../entity/terminal';
import { withCompanions } from '../../rules/changed_fields';
import { SETTING_RULES } from '../../rules/settings';
import { type Change, changeOf, fieldsOf, namedFields } from './change';
import { isLegible, isShared, isWaiting, type QueuedChange, waitingChanges, written } from './queue';
import { restoreChange } from './restore';
import { findRecord } from './synced_records';
import { withoutGone } from './taken_login';
import { toCloud } from './traveling_form';

/**
 * Compares the id alone, without the table: groups are moved under the table of the records that they hold,
 * and no id is used twice.
 */
const unsentOf = ({ ExtId }: Change) => and(eq(CloudSync.extId, ExtId), isWaiting());

export const unsentChanges = (change: Change): Change[] => unsentRows(change).map(changeOf);

const unsentRows = ({ ExtId }: Change): QueuedChange[] => waitingChanges(requireHandle('dataSource'), ExtId);

/**
 * Makes the changes that still have to be sent once more, after changes from elsewhere have been made to
 * these records. They are made in their old order, across all the records.
 */
export function repeatUnsent(ids: string[]): void {
  const unsent = ids.flatMap((id) => waitingChanges(requireHandle('dataSource'), id));
  const inOrder = unsent.toSorted((one, other) => (one.seq ?? 0) - (other.seq ?? 0));
  for (const change of inOrder) restoreChange(changeOf(change));
}

/** Takes the deletion of a record out of the queue. Changes from before the deletion stay in it. */
export function withdrawDeletion(change: Change): void {
  const isIt = and(unsentOf(change), eq(CloudSync.action, 'delete'));
  requireHandle('dataSource').delete(CloudSync).where(isIt).run();
}

/**
 * Drops the changes of a record that another device has deleted. What was changed in a host is still sent:
 * the host may have been changed later on a third device, which then brings it back.
 */
function dropUnsent(change: Change): void {
  const isKept = change.TableName === 'terminal' && !findRecord(change.ExtId);
  const isDropped = isKept ? ne(CloudSync.action, 'update') : undefined;
  requireHandle('dataSource')
    .delete(CloudSync)
    .where(and(unsentOf(change), isDropped))
    .run();
}

/**
 * Takes a login, proxy or jump host that is gone out of the queued changes of deleted hosts, because such a
 * host may come back when others use it.
 */
function letGoOf(gone: Change): void {
  if (!isShared(gone.TableName) || findRecord(gone.ExtId)) return;
  const database = requireHandle('dataSource');
  const { tableName, action, extId } = CloudSync;
  const hosts = database.select({ id: Terminal.id }).from(Terminal);
  const isUpdateOfHost = and(eq(tableName, 'terminal'), eq(action, 'update'));
  const updates = database
    .select()
    .from(CloudSync)
    .where(and(isUpdateOfHost, isWaiting(), notInArray(extId, hosts)));
  for (const { id, value } of updates.all().filter(isLegible)) {
    const isRow = eq(CloudSync.id, id);
    const left = JSON.stringify(withoutGone(JSON.parse(value), gone));
    if (left === undefined) database.delete(CloudSync).where(isRow).run();
    else if (left !== value) database.update(CloudSync).set({ value: left }).where(isRow).run();
  }
}

/**
 * Call this after a change from elsewhere has been made here. Its fields are taken out of the changes that
 * still have to be sent.
 */
export function giveWay(change: Change): void {
  const isDeletion = change.Action === 'delete';
  if (isDeletion) {
    dropUnsent(change);
    letGoOf(change);
  }
  const database = requireHandle('dataSource');
  const settled = isDeletion ? [] : fieldsOf(change);
  for (const row of unsentRows(change)) {
    const unsent = changeOf(row);
    const fields = fieldsOf(unsent);
    const left = withCompanions(
      fields,
      fields.filter((name) => !settled.includes(name)),
    );
    const isRow = eq(CloudSync.id, row.id);
    // An insertion stays queued even without own fields, since devices that lack the record get it by no
    // other change.
    const isStillMissing = row.action === 'insert' && change.Action !== 'insert';
    if (left.length === 0 && !isStillMissing) database.delete(CloudSync).where(isRow).run();
    else if (row.action !== 'move') {
      const value = withSaved(JSON.parse(row.value), namedFields(unsent) ? left : undefined);
      database.update(CloudSync).set(written(row.action, value)).where(isRow).run();
    }
  }
}

/**
 * Puts the record's current values into a queued change, since earlier versions take over the whole record
 * that it holds.
 */
export function withSaved(value: { id: string }, changed: string[] | undefined): object {
  // The group is always added, because a record that was in no group doesn't name one.
  const saved = Object.entries(readSaved(value.id)).filter(([name]) => name in value || name === 'groupId');
  return { ...value, ...Object.fromEntries(saved), changed };
}

function readSaved(id: string): object {
  if (SETTING_RULES.has(id)) return { value: requireHandle('store').get(id) };
  const record = findRecord(id);
  return record ? toCloud(record.table, record.value) : {};
}
