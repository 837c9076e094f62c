/** The lists that people put in order, as the rows of the database have them. */
import { getTableName, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { Transaction } from '../database/open';

export type SortedTable = SQLiteTable & { id: SQLiteColumn; sort: SQLiteColumn };

/** The rows that say where in its list each record stands. */
export interface Places {
  rows: SortedTable;
  record: SQLiteColumn;
  /** The group whose list it is. */
  holder: SQLiteColumn;
}

export interface Place {
  /** Of the row. */
  id: string;
  record: string;
  holder: string | null;
  sort: number;
}

/** Ascending, and rows of equal number in the order they were made. */
export const inOrder = (table: SortedTable) => [table.sort, sql`${table}.rowid`];

export function listsOf(tx: Transaction, { rows, record, holder }: Places): Place[][] {
  const columns = { id: rows.id, record, holder, sort: rows.sort };
  const places = tx
    .select(columns)
    .from(rows)
    .orderBy(...inOrder(rows));
  const lists = new Map<string, Place[]>();
  for (const place of places.all() as Place[]) {
    const list = lists.get(place.holder ?? '');
    if (list) list.push(place);
    else lists.set(place.holder ?? '', [place]);
  }
  return [...lists.values()];
}

/** The names of lists say which rows they are made of: groups and what they hold may have one list. */
export const listName = ({ rows }: Places, holder: string | null) => `${getTableName(rows)}/${holder ?? ''}`;

/** Gives the rows of a list the numbers 1, 2, 3 and so on, in one statement, however long it is. */
export function numberRows(tx: Transaction, table: SortedTable, ids: string[]): void {
  const places = sql`json_each(${JSON.stringify(ids)}) AS place`;
  tx.run(
    sql`UPDATE ${table} SET sort = place.key + 1 FROM ${places} WHERE ${table.id} = place.value AND ${table.sort} <> place.key + 1`,
  );
}
