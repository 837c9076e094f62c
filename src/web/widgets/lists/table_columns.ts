export interface TableColumn {
  /** The row's field that the column shows; `key` names a column without one. */
  dataIndex?: string;
  key?: string;
  title?: string;
  /** Pixels. Columns without a width share what is left, as their texts need it. */
  width?: number;
  minWidth?: number;
  align?: 'left' | 'center' | 'right';
  /** Its head says how the rows are to be sorted, which is done by whoever has them. */
  sortable?: boolean;
}

export interface TableSort {
  key: string;
  descending: boolean;
}

export function columnKey(column: TableColumn): string {
  return column.dataIndex ?? column.key ?? '';
}

export function fieldOf(row: unknown, name: string): unknown {
  return typeof row === 'object' && row !== null ? (row as Record<string, unknown>)[name] : undefined;
}

/** More rows than this belong to a list, whose columns mustn't be reckoned anew at each change. */
const MEASURED_ROWS = 500;
/** What stands around a text, in letters. */
const AROUND = 4;

/** How long a column's texts are, in letters; a Chinese sign is as wide as two. */
export function lettersIn(column: TableColumn, rows: readonly unknown[]): number {
  const texts = rows.length > MEASURED_ROWS ? [] : rows.map((row) => fieldOf(row, columnKey(column)));
  const lengths = [column.title, ...texts].map((text) =>
    typeof text === 'string' ? text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0) : 0,
  );
  return Math.max(...lengths) + AROUND;
}

/** The field that tells rows apart, or what reads it. */
export type RowKey<Row> = string | ((row: Row) => string);

export function keyOf<Row>(row: Row, key: RowKey<Row>): string {
  return typeof key === 'function' ? key(row) : String(fieldOf(row, key));
}
