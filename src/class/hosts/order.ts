/** The lists that people put in order: the hosts in a group, and the groups below a parent. */
import { eq, isNull, max } from 'drizzle-orm';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { Transaction } from '../database/open';
import { inOrder, type ListPositions, numberRows } from '../ordered_tree/list_positions';

export const hostPlaces: ListPositions = { rows: Terminal, record: Terminal.id, holder: Terminal.groupId };
export const groupPlaces: ListPositions = {
  rows: TermGroup,
  record: TermGroup.id,
  holder: TermGroup.parentId,
};

interface OrderedList extends ListPositions {
  /** The group that holds the list; null for the top level. */
  holderId: string | null;
}

export const hostsOf = (groupId: string | null): OrderedList => ({ ...hostPlaces, holderId: groupId });
export const groupsOf = (parentId: string | null): OrderedList => ({ ...groupPlaces, holderId: parentId });

export function nextSort(tx: Transaction, list: OrderedList): number {
  const last = tx
    .select({ sort: max(list.rows.sort) })
    .from(list.rows)
    .where(isMember(list))
    .get();
  return Number(last?.sort ?? 0) + 1;
}

/** Puts a record at a position, counted from 0, or at the end if the position doesn't exist. */
export function placeInList(tx: Transaction, list: OrderedList, id: string, position: number): void {
  const ids = memberIds(tx, list).filter((other) => other !== id);
  const exists = position >= 0 && position <= ids.length;
  ids.splice(exists ? position : ids.length, 0, id);
  numberRows(tx, list.rows, ids);
}

/** Numbers the list again without gaps: 1, 2, 3 and so on. */
export function renumberList(tx: Transaction, list: OrderedList): void {
  numberRows(tx, list.rows, memberIds(tx, list));
}

const isMember = ({ holder, holderId }: OrderedList) =>
  holderId === null ? isNull(holder) : eq(holder, holderId);

function memberIds(tx: Transaction, list: OrderedList): string[] {
  const { rows } = list;
  const members = tx
    .select({ id: rows.id })
    .from(rows)
    .where(isMember(list))
    .orderBy(...inOrder(rows));
  return members.all().map(({ id }) => String(id));
}
