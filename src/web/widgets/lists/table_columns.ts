export interface TableColumn {
  /** The field of a row that the column shows. A column without a field has a `key` instead. */
  dataIndex?: string;
  key?: string;
  title?: string;
  /** Pixels. Columns without a width share the room that is left, according to their texts. */
  width?: number;
  minWidth?: number;
  align?: 'left' | 'center' | 'right';
  /** Whether a click on the column's head sorts the rows. The owner does the sorting. */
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

/**
 * In tables with more rows than this, column widths ignore the texts, so that they needn't be computed again
 * at each change.
 */
const MEASURED_ROWS = 500;
/** The room around a text, in letters. */
const AROUND = 4;

/** The length of a column's longest text in letters. A Chinese character counts as two. */
export function lettersIn(column: TableColumn, rows: readonly unknown[]): number {
  const texts = rows.length > MEASURED_ROWS ? [] : rows.map((row) => fieldOf(row, columnKey(column)));
  const lengths = [column.title, ...texts].map((text) =>
    typeof text === 'string' ? text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0) : 0,
  );
  return Math.max(...lengths) + AROUND;
}

/** The field whose value identifies a row, or a function that gives this value. */
export type RowKey<Row> = string | ((row: Row) => string);

export function keyOf<Row>(row: Row, key: RowKey<Row>): string {
  return typeof key === 'function' ? key(row) : String(fieldOf(row, key));
}
