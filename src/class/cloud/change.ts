/** What has been done to a record, as it travels, and which fields of the record it is about. */
import { recordFields } from '../../rules/changed_fields';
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

/** The fields that a change names as its own. Earlier versions name none, and send the whole record. */
export function namedFields({ Value }: Change): string[] | undefined {
  const { changed } = JSON.parse(Value);
  return Array.isArray(changed) ? changed.map(String) : undefined;
}

/** What a change sets of its record. */
export function fieldsOf(change: Change): string[] {
  const value = JSON.parse(change.Value);
  if (change.Action === 'move') return [value.type === 'group' ? 'parentId' : 'groupId'];
  return namedFields(change) ?? recordFields(value);
}
