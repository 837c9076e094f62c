export interface TableColumn {
  /** The row's field that the column shows; `key` names a column without one. */
  dataIndex?: string;
  key?: string;
  title?: string;
  /** Pixels. Columns without a width share what is left, as their texts need it. */
  width?: number;
  minWidth?: number;
  align?: 'left' | 'center' | 'right';
  /** Offers sorting to an owner that orders the rows itself; `sortFields` does so for all others. */
  sortable?: boolean;
}

export interface SortField {
  /** Where in the row the value stands ("attrs.size"); the column's own field without it. */
  path?: string;
  type?: 'string' | 'number' | 'date';
}

export interface TableSort {
  key: string;
  descending: boolean;
}

export function columnKey(column: TableColumn): string {
  return column.dataIndex ?? column.key ?? '';
}

/** The value at a path such as "attrs.size". It is asked for every row, so that a plain name goes first. */
export function valueAt(row: unknown, path: string): unknown {
  if (typeof row !== 'object' || row === null) return undefined;
  const dot = path.indexOf('.');
  if (dot < 0) return (row as Record<string, unknown>)[path];
  return valueAt((row as Record<string, unknown>)[path.slice(0, dot)], path.slice(dot + 1));
}

/** More rows than this belong to a list, whose columns mustn't be reckoned anew at each change. */
const MEASURED_ROWS = 500;
/** What stands around a text, in letters. */
const AROUND = 4;

/** How long a column's texts are, in letters; a Chinese sign is as wide as two. */
export function lettersIn(column: TableColumn, rows: readonly unknown[]): number {
  const texts = rows.length > MEASURED_ROWS ? [] : rows.map((row) => valueAt(row, columnKey(column)));
  const lengths = [column.title, ...texts].map((text) =>
    typeof text === 'string' ? text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0) : 0,
  );
  return Math.max(...lengths) + AROUND;
}

/** The field that tells rows apart, or what reads it. */
export type RowKey<Row> = string | ((row: Row) => string);

export function keyOf<Row>(row: Row, key: RowKey<Row>): string {
  return typeof key === 'function' ? key(row) : String(valueAt(row, key));
}

/** "web9" before "web10", whatever the case of the letters. */
const byText = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Missing and unreadable values count as the empty text, as 0 and as the beginning of 1970. */
export function sortRows<Row>(
  rows: Row[],
  { key, descending }: TableSort,
  { path = key, type }: SortField,
): Row[] {
  const direction = descending ? -1 : 1;
  // Each value is read once, not at every comparison.
  if (type === 'number' || type === 'date') {
    const read = (value: unknown) =>
      (type === 'number' ? Number(value) : Date.parse(String(value ?? ''))) || 0;
    return rows
      .map((row) => ({ row, value: read(valueAt(row, path)) }))
      .sort((a, b) => direction * (a.value - b.value))
      .map(({ row }) => row);
  }
  return rows
    .map((row) => ({ row, value: String(valueAt(row, path) ?? '') }))
    .sort((a, b) => direction * byText.compare(a.value, b.value))
    .map(({ row }) => row);
}
