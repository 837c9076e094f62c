/** What has been done to a record here and not been sent yet, and how it gives way to changes from elsewhere. */
import { and, eq, sql } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { withCompanions } from '../../rules/changed_fields';
import { madeOnce } from '../database/made_once';
import { type Change, changeOf, fieldsOf, namedFields } from './changes';
import { accountNames, isLegible, isShared, isWaiting, namedRecords, type QueuedChange } from './queue';
import { findRecord } from './synced_records';
import { toCloud } from './traveling_form';

/** Whatever the table: groups move under the name of the records that they hold, and no id is used twice. */
const unsentOf = ({ ExtId }: Change) => and(eq(CloudSync.extId, ExtId), isWaiting());

export const unsentChanges = (change: Change): Change[] => unsentRows(change).map(changeOf);

/** Asked several times for each change that arrives. */
function unsentRows({ ExtId }: Change): QueuedChange[] {
  const database = requireHandle('dataSource');
  const [name, otherName] = accountNames();
  const find = madeOnce(database, 'unsent changes of a record', () => {
    const isWaitingHere = isWaiting(CloudSync, [sql.placeholder('name'), sql.placeholder('otherName')]);
    return database
      .select()
      .from(CloudSync)
      .where(and(eq(CloudSync.extId, sql.placeholder('id')), isWaitingHere))
      .prepare();
  });
  return find.all({ id: ExtId, name, otherName }).filter(isLegible);
}

/** All that is still to be sent of a deleted record but what was changed before. */
export function withdrawDeletion(change: Change): void {
  const isIt = and(unsentOf(change), eq(CloudSync.action, 'delete'));
  requireHandle('dataSource').delete(CloudSync).where(isIt).run();
}

function dropUnsent(change: Change): void {
  requireHandle('dataSource').delete(CloudSync).where(unsentOf(change)).run();
}

/**
 * What is deleted here may come back, since others use it. Then it is better off as it is there than with a login or a
 * proxy that is gone.
 */
function dropReferring({ TableName, ExtId }: Change): void {
  if (!isShared(TableName) || findRecord(ExtId)) return;
  const database = requireHandle('dataSource');
  const updates = database
    .select()
    .from(CloudSync)
    .where(and(eq(CloudSync.action, 'update'), isWaiting()));
  for (const { id, extId, value } of updates.all().filter(isLegible)) {
    const isReferring = namedRecords(JSON.parse(value)).includes(ExtId);
    if (isReferring && !findRecord(extId)) database.delete(CloudSync).where(eq(CloudSync.id, id)).run();
  }
}

/** A change from elsewhere has been made here. It wins over what has not been sent yet, field by field. */
export function giveWay(change: Change): void {
  if (change.Action === 'delete') {
    dropUnsent(change);
    dropReferring(change);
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
      const value = JSON.stringify(withSaved(JSON.parse(row.value), namedFields(unsent) ? left : undefined));
      database.update(CloudSync).set({ value }).where(isRow).run();
    }
  }
}

/** Earlier versions take over the whole record that a change holds, so it must hold the newest one. */
export function withSaved(value: { id: string }, changed: string[] | undefined): object {
  const record = findRecord(value.id);
  const saved = record ? Object.entries(toCloud(record.table, record.value)) : [];
  return { ...value, ...Object.fromEntries(saved.filter(([name]) => name in value)), changed };
}
