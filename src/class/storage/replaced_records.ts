import { requireHandle } from '../../common/common';
import { say } from '../../common/say';
import { changedFields } from '../../rules/changed_fields';
import type { ImportedRecord } from '../../types/imported_record';
import { type Entity, findRow } from '../database/rows';
import type { FileRecord } from './record_file';

type Kind = `${'HOST' | 'GROUP' | 'CREDENTIAL' | 'PROXY' | 'COMMAND' | 'COMMAND_GROUP'}_REPLACED`;

/** The saved records that an import has changed, because the file has other values under their ids. */
export class ReplacedRecords {
  /** Each with its kind, such as "Proxy: office", in the order of the import. */
  readonly names: string[] = [];

  /** A result for each, to stand before those of the records in the file. */
  get results(): ImportedRecord[] {
    const result = { host: '', port: 0, status: true, message: '', isReplaced: true };
    return this.names.map((name) => ({ name, ...result }));
  }

  /** Gives a function that adds a record as `add` does, and notes whether that has changed a saved one. */
  watch<T extends { id: string } | FileRecord>(
    kind: Kind,
    entity: Entity,
    add: (record: T) => void,
  ): (record: T) => void {
    const find = (id: string): object | undefined => findRow(requireHandle('dataSource'), entity, id);
    return (record) => {
      const id = 'id' in record ? record.id : record.text('id');
      const before = find(id);
      add(record);
      if (!before || changedFields(before, find(id) ?? {}).length === 0) return;
      this.names.push(say(kind, { name: 'name' in before ? String(before.name) : '' }));
    };
  }
}
