/** A change of a record as it is sent to the cloud and back, and the fields of the record that it sets. */
import { requireHandle } from '../../common/common';
import { sha256 } from '../../common/digest';
import { recordFields } from '../../rules/changed_fields';
import { isPlainRecord } from '../../rules/records';
import type { QueuedChange } from './queue';

/** A change as the cloud service numbers it and hands it out. */
export interface CloudChange {
  ServerSeq: number;
  ExtId: string;
  TableName: string;
  Action: string;
  /** The change as JSON text. */
  Value: string;
}

export type Change = Omit<CloudChange, 'ServerSeq'>;

export const changeOf = ({ tableName, extId, action, value }: QueuedChange): Change => ({
  TableName: tableName,
  ExtId: extId,
  Action: action,
  Value: value,
});

export const digestOf = ({ TableName, ExtId, Action, Value }: Change): string =>
  sha256(JSON.stringify([TableName, ExtId, Action, Value]));

/**
 * The fields that a change says it has changed. Changes from earlier versions name none: they set the whole
 * record.
 */
export function namedFields({ Value }: Change): string[] | undefined {
  const { changed } = JSON.parse(Value);
  return Array.isArray(changed) ? changed.map(String) : undefined;
}

/** The fields of its record that a change sets. */
export const fieldsOf = ({ Action, Value }: Change): string[] => fieldsIn(Action, JSON.parse(Value));

export function fieldsIn(
  action: string,
  value: { id: string; type?: string; value?: unknown; changed?: unknown },
): string[] {
  if (action === 'move') return [value.type === 'group' ? 'parentId' : 'groupId'];
  if (Array.isArray(value.changed))
    return value.changed.map(String).filter((name) => action !== 'config' || name !== WHOLE);
  // Earlier versions send a whole table of settings, which also removes the entries that it lacks.
  if (action === 'config' && isPlainRecord(value.value))
    return Object.keys({ ...requireHandle('store').get(value.id), ...value.value });
  return recordFields(value);
}

/** Earlier versions compare a table of settings as a whole, under this name; later ones name its entries. */
const WHOLE = 'value';

export const withWhole = (entries: string[]) => [...new Set([WHOLE, ...entries])];

/** Milliseconds since 1970 for each field that a person has changed, by the clock of the device where that was done. */
export type ChangeTimes = Record<string, number>;

/**
 * Tells when each field of a change was changed by a person. The time is 0 for fields that only follow from
 * another change, and for changes from earlier versions. A time in the future comes from a wrong clock and
 * counts as now.
 */
export function timesOf({ Value }: Change): (name: string) => number {
  const { changedAt = {} }: { changedAt?: ChangeTimes } = JSON.parse(Value);
  return (name) => Math.min(changedAt[name] ?? 0, Date.now());
}

/** When a person deleted the record. Only deletions of hosts tell it. */
const deletionTime = ({ Value }: Change): number | undefined => JSON.parse(Value).deletedAt;

/** Whether a change was made before the record was deleted; false where the deletion doesn't tell its time. */
export function isBefore(change: Change, deletion: Change): boolean {
  const deletedAt = deletionTime(deletion);
  const made = deletionTime(change) ?? Math.max(0, ...fieldsOf(change).map(timesOf(change)));
  return deletedAt !== undefined && made <= Math.min(deletedAt, Date.now());
}

/** The times of several changes of one record, given from the oldest to the newest. */
export const joinedTimes = (changes: Pick<Change, 'Value'>[]): ChangeTimes =>
  Object.assign({}, ...changes.map(({ Value }) => JSON.parse(Value).changedAt));
