import type { Locale } from '../../rules/settings';
import { shownName } from '../../rules/shown_name';
import type { TableSort } from '../widgets/lists/table_columns';
import type { FileRow } from './file_rows';

/** Folders always stand first, "web9" stands before "web10", and equal files are sorted by name. */
export function sortFiles<Row extends FileRow>(
  rows: Row[],
  sort: TableSort | undefined,
  locale: Locale,
): Row[] {
  const { key = 'name', descending = false } = sort ?? {};
  const { compare } = new Intl.Collator(locale, { numeric: true, sensitivity: 'base' });
  const direction = descending ? -1 : 1;
  // Each name is compared many times, so its text is made only once.
  const shown = new Map(rows.map((row) => [row, shownName(row.name, locale)]));
  const byName = (one: Row, other: Row) =>
    compare(shown.get(one) ?? '', shown.get(other) ?? '') || (one.key < other.key ? -1 : 1);
  const difference = (one: Row, other: Row) => {
    if (key !== 'size' && key !== 'modified') return byName(one, other);
    const [a = -1, b = -1] = [one[key], other[key]];
    return typeof a === 'number' && typeof b === 'number' ? a - b : compare(String(a), String(b));
  };
  return rows.toSorted(
    (one, other) =>
      Number(other.kind === 'directory') - Number(one.kind === 'directory') ||
      direction * difference(one, other) ||
      byName(one, other),
  );
}
