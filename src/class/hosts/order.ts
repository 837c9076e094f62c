/** The lists that people put in order: the hosts of one group, and the groups of one parent. */
import { eq, isNull, max, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { Transaction } from '../database/open';

interface OrderedList {
  table: SQLiteTable & { id: SQLiteColumn; sort: SQLiteColumn };
  holder: SQLiteColumn;
  /** Null is the top level. */
  holderId: string | null;
}

export const hostsOf = (groupId: string | null): OrderedList => ({
  table: Terminal,
  holder: Terminal.groupId,
  holderId: groupId,
});

export const groupsOf = (parentId: string | null): OrderedList => ({
  table: TermGroup,
  holder: TermGroup.parentId,
  holderId: parentId,
});

/** Ascending, and rows of equal number in the order they were made. */
export const inOrder = (table: OrderedList['table']) => [table.sort, sql`${table}.rowid`];

export function nextSort(tx: Transaction, list: OrderedList): number {
  const last = tx
    .select({ sort: max(list.table.sort) })
    .from(list.table)
    .where(isMember(list))
    .get();
  return Number(last?.sort ?? 0) + 1;
}

/** Puts a member at a position counted from 0, or last when there is no such position. */
export function placeInList(tx: Transaction, list: OrderedList, id: string, position: number): void {
  const ids = memberIds(tx, list).filter((other) => other !== id);
  const exists = position >= 0 && position <= ids.length;
  ids.splice(exists ? position : ids.length, 0, id);
  numberRows(tx, list.table, ids);
}

/** Closes the gaps: 1, 2, 3 and so on. */
export function renumberList(tx: Transaction, list: OrderedList): void {
  numberRows(tx, list.table, memberIds(tx, list));
}

const isMember = ({ holder, holderId }: OrderedList) =>
  holderId === null ? isNull(holder) : eq(holder, holderId);

function memberIds(tx: Transaction, list: OrderedList): string[] {
  const { table } = list;
  const rows = tx
    .select({ id: table.id })
    .from(table)
    .where(isMember(list))
    .orderBy(...inOrder(table));
  return rows.all().map((row) => String(row.id));
}

/** One statement, however long the list. */
function numberRows(tx: Transaction, table: OrderedList['table'], ids: string[]): void {
  const places = sql`json_each(${JSON.stringify(ids)}) AS place`;
  tx.run(
    sql`UPDATE ${table} SET sort = place.key + 1 FROM ${places} WHERE ${table.id} = place.value AND ${table.sort} <> place.key + 1`,
  );
}
