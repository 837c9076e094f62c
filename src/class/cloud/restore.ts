import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { isPlainRecord } from '../../rules/records';
import { type Entity, findRow } from '../database/rows';
import type { Change } from './change';
import type { SyncAction } from './queue';
import { syncedKind } from './synced_records';
import { fromCloud } from './traveling_form';

/**
 * Makes a change from another installation here. Tables and actions that this version doesn't know are
 * skipped, and so is a change that the record's own rules refuse, such as a new name for a host that is gone.
 * Any other error is thrown.
 */
export function restoreChange({ TableName, Action, Value }: Change): void {
  const kind = syncedKind(TableName);
  const restore = kind?.restore[Action as SyncAction];
  if (!restore) return;
  const arrived: unknown = JSON.parse(Value);
  if (!isPlainRecord(arrived)) throw new TypeError('The change is not a record.');
  const value = fromCloud(arrived);
  try {
    restore(String(value.id), (Action === 'delete' ? value : overSaved(value, kind.entity)) as never);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
  }
}

/**
 * Lays the fields that were changed elsewhere over the record as it is here. A new record names no changed
 * fields and is taken as it is.
 */
function overSaved(value: Record<string, unknown>, entity: Entity | undefined): object {
  const { changed } = value;
  const saved = entity && findRow(requireHandle('dataSource'), entity, String(value.id));
  if (!saved || !Array.isArray(changed)) return value;
  return {
    ...saved,
    ...Object.fromEntries(Object.entries(value).filter(([name]) => changed.includes(name))),
  };
}
