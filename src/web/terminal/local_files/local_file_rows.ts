/*
 * Turns the entries of a folder into rows for the file list and puts them in order. A row keeps
 * its entry, so a selection of rows leads back to the files. Sorting works on finished rows and
 * returns a new array.
 */
import type { LocalFileEntry } from '../../../types/local_file';
import type { FileRow } from '../../files/file_rows';
import { stemOf } from '../../files/file_types';
import type { TableSort } from '../../widgets/table_columns';

/** An entry of a folder as the list shows it. */
export interface LocalFileRow extends FileRow {
  entry: LocalFileEntry;
}

/** Also for a link that leads to one. */
export function isFolder({ kind, targetKind }: Pick<LocalFileEntry, 'kind' | 'targetKind'>): boolean {
  return kind === 'directory' || targetKind === 'directory';
}

/**
 * Only plain files lose their extension: a folder or a link keeps its full name.
 */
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

/** Folders stand first whatever the order; equal ones go by their paths. */
export function sortLocalFiles(rows: LocalFileRow[], sort: TableSort | undefined, locale: string) {
  const { key = 'name', descending = false } = sort ?? {};
  // With numeric, "file2" comes before "file10"; with base sensitivity, "a" and "A" are equal, and
  // the path decides.
  const { compare } = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' });
  const direction = descending ? -1 : 1;
  // An unknown size counts as -1, so it comes before an empty file when ascending.
  const difference = (one: LocalFileRow, other: LocalFileRow) =>
    key === 'size' || key === 'modified'
      ? Number(one[key] ?? -1) - Number(other[key] ?? -1)
      : compare(one.name, other.name);
  const byPath = (one: LocalFileRow, other: LocalFileRow) => (one.key < other.key ? -1 : 1);
  // The folder test is outside the direction, so descending order reverses only what follows it.
  return rows.toSorted(
    (one, other) =>
      Number(other.kind === 'directory') - Number(one.kind === 'directory') ||
      direction * (difference(one, other) || byPath(one, other)),
  );
}
