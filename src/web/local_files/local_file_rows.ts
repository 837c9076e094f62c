import type { LocalFileEntry } from '../../types/local_file';
import type { FileRow } from '../files/file_rows';
import { stemOf } from '../files/file_types';

/** An entry of a folder as the list shows it. */
export interface LocalFileRow extends FileRow {
  entry: LocalFileEntry;
}

/** Whether this is a folder, or a link that leads to one. */
export function isFolder({ kind, targetKind }: Pick<LocalFileEntry, 'kind' | 'targetKind'>): boolean {
  return kind === 'directory' || targetKind === 'directory';
}

function labelOf({ name, kind }: LocalFileEntry, showsExtensions: boolean): string {
  return showsExtensions || kind !== 'file' ? name : stemOf(name);
}

export function rowOf(entry: LocalFileEntry, showsExtensions: boolean): LocalFileRow {
  return {
    key: entry.path,
    name: entry.name,
    label: labelOf(entry, showsExtensions),
    kind: isFolder(entry) ? 'directory' : 'file',
    size: isFolder(entry) ? undefined : (entry.size ?? undefined),
    modified: entry.modifiedAt ?? undefined,
    entry,
  };
}
