/** Reads and numbers the lists that people put in order. */
import { getTableName, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { Transaction } from '../database/open';

export type SortedTable = SQLiteTable & { id: SQLiteColumn; sort: SQLiteColumn };

/** A table whose rows say where each record is in its list. */
export interface ListPositions {
  rows: SortedTable;
  record: SQLiteColumn;
  /** The group that the list belongs to. */
  holder: SQLiteColumn;
}

export interface ListPosition {
  /** The id of the row, which may differ from that of the record. */
  id: string;
  record: string;
  holder: string | null;
  sort: number;
}

/** Sorts by number. Rows with the same number are in the order in which they were made. */
export const inOrder = (table: SortedTable) => [table.sort, sql`${table}.rowid`];

export function listsOf(tx: Transaction, { rows, record, holder }: ListPositions): ListPosition[][] {
  const columns = { id: rows.id, record, holder, sort: rows.sort };
  const places = tx
    .select(columns)
    .from(rows)
    .orderBy(...inOrder(rows));
  const lists = new Map<string, ListPosition[]>();
  for (const place of places.all() as ListPosition[]) {
    const list = lists.get(place.holder ?? '');
    if (list) list.push(place);
    else lists.set(place.holder ?? '', [place]);
  }
  return [...lists.values()];
}

/** The list's name begins with its table, since groups and the records in them may share a list. */
export const listName = ({ rows }: ListPositions, holder: string | null) =>
  `${getTableName(rows)}/${holder ?? ''}`;

/** Numbers the rows of a list 1, 2, 3 and so on, in one statement, however long the list is. */
export function numberRows(tx: Transaction, table: SortedTable, ids: string[]): void {
  const places = sql`json_each(${JSON.stringify(ids)}) AS place`;
  tx.run(
    sql`UPDATE ${table} SET sort = place.key + 1 FROM ${places} WHERE ${table.id} = place.value AND ${table.sort} <> place.key + 1`,
  );
}
