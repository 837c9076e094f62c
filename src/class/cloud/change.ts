/** What has been done to a record, as it travels, and which fields of the record it is about. */
import { requireHandle } from '../../common/common';
import { sha256 } from '../../common/digest';
import { recordFields } from '../../rules/changed_fields';
import { isPlainRecord } from '../../rules/records';
import type { QueuedChange } from './queue';

/** A change as the cloud service numbers it and gives it out. */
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

/** The fields that a change names as its own. Earlier versions name none, and send the whole record. */
export function namedFields({ Value }: Change): string[] | undefined {
  const { changed } = JSON.parse(Value);
  return Array.isArray(changed) ? changed.map(String) : undefined;
}

/** What a change sets of its record. */
export const fieldsOf = ({ Action, Value }: Change): string[] => fieldsIn(Action, JSON.parse(Value));

export function fieldsIn(
  action: string,
  value: { id: string; type?: string; value?: unknown; changed?: unknown },
): string[] {
  if (action === 'move') return [value.type === 'group' ? 'parentId' : 'groupId'];
  if (Array.isArray(value.changed))
    return value.changed.map(String).filter((name) => action !== 'config' || name !== WHOLE);
  // A whole table of settings, as earlier versions send it, also takes away what it lacks.
  if (action === 'config' && isPlainRecord(value.value))
    return Object.keys({ ...requireHandle('store').get(value.id), ...value.value });
  return recordFields(value);
}

/** What earlier versions call a setting. They compare a table as a whole, of which others name the entries. */
const WHOLE = 'value';

export const withWhole = (entries: string[]) => [...new Set([WHOLE, ...entries])];

/** Milliseconds since 1970 for each field that a person has changed, by the clock of the device where that was done. */
export type ChangeTimes = Record<string, number>;

/**
 * When the change was made of each of its fields: never for what only follows from something else, and for what earlier
 * versions send. A time in the future is that of a wrong clock, and counts as now.
 */
export function timesOf({ Value }: Change): (name: string) => number {
  const { changedAt = {} }: { changedAt?: ChangeTimes } = JSON.parse(Value);
  return (name) => Math.min(changedAt[name] ?? 0, Date.now());
}

/** Those of one record, the oldest change first. */
export const joinedTimes = (changes: Pick<Change, 'Value'>[]): ChangeTimes =>
  Object.assign({}, ...changes.map(({ Value }) => JSON.parse(Value).changedAt));
