/** The lists that people put in order: the hosts of one group, and the groups of one parent. */
import { eq, isNull, max } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { Transaction } from '../database/open';
import { inOrder, numberRows, type Places, type SortedTable } from '../ordered_tree/places';

interface OrderedList {
  table: SortedTable;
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

export const hostPlaces: Places = { rows: Terminal, record: Terminal.id, holder: Terminal.groupId };
export const groupPlaces: Places = { rows: TermGroup, record: TermGroup.id, holder: TermGroup.parentId };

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
