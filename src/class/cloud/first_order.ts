/** Puts records in order that an account gets for the first time, or gets back. */
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import { type ListPosition, listName, listsOf } from '../ordered_tree/list_positions';
import { LAST_POSITION } from '../ordered_tree/tree';
import { changeOf } from './change';
import { SyncHistory } from './history';
import type { ListOrder } from './list_order';
import { queueChange, queuedPlaces } from './queue';
import { allPlaces, rankRecords, readOrder } from './shown_lists';
import { findRecord, type SyncedTable, syncedKind } from './synced_records';

/**
 * Finds the records that other devices will show in the wrong place. They put records that are sent whole at
 * the end of a list, in the order in which the records refer to each other. So from the first one in the
 * wrong place on, the rest of the list has to be moved to the end once more. The same holds for records in a
 * group that the account hasn't known until now.
 */
export function findMisplaced(tx: Transaction): ListPosition[] {
  const order = withQueued(readOrder(new SyncHistory(requireHandle('store'))));
  const ranks = rankRecords(order);
  const lists = allPlaces().flatMap((places) => listsOf(tx, places).map((list) => ({ places, list })));
  return lists.flatMap(({ places, list }) => {
    const known = list.filter(({ record }) => ranks.has(record));
    const rankAt = (at: number) => ranks.get(known[at]?.record ?? '') ?? -1;
    const start = known.findIndex(
      ({ record, holder }, at) =>
        rankAt(at) < rankAt(at - 1) || order.listWith(record) !== listName(places, holder),
    );
    return start < 0 ? [] : known.slice(start);
  });
}

/**
 * For each table, the table and type under which its moves are sent: groups use the table of the records that
 * they hold.
 */
const MOVES: { [Table in SyncedTable]?: [table: SyncedTable, type: string] } = {
  terminal: ['terminal', 'terminal'],
  terminal_group: ['terminal', 'group'],
  command: ['command', 'command'],
  command_group: ['command', 'group'],
  ftp_connection: ['ftp_connection', 'ftp'],
  ftp_group: ['ftp_connection', 'group'],
};

/**
 * Queues a move to the end of the list. Nobody made it by hand just now, so it gives way to moves that people
 * make.
 */
export function queueLast(tx: Transaction, place: ListPosition, seq?: number): void {
  const move = moveLast(place);
  if (move) queueChange(tx, move.table, 'move', { ...move.value, changedAt: {} }, seq);
}

/** Replaces a queued move that can no longer be decrypted. */
export function queueMoveAgain(tx: Transaction, id: string, seq?: number): void {
  const places = allPlaces().flatMap((all) => listsOf(tx, all).flat());
  const place = places.find(({ record }) => record === id);
  if (place) queueLast(tx, place, seq);
}

/**
 * Called for groups that belonged to another account here until now and that this account has too. If the
 * other account had deleted such a group, its records stand at the top here, and go back into the group.
 * Records that were dragged into the group here stay there, and a move tells the other devices.
 */
export function takeGroupsOver(tx: Transaction, order: ListOrder, groups: string[]): void {
  const lists = withQueued(order.copy());
  for (const places of allPlaces()) {
    const taken = new Map(groups.map((group) => [listName(places, group), group]));
    for (const place of listsOf(tx, places).flat()) {
      const due = lists.listWith(place.record);
      const shown = listName(places, place.holder);
      if (!due || due === shown) continue;
      const holder = taken.get(due);
      if (taken.has(shown)) queueLast(tx, place);
      else if (holder && !place.holder) putLast({ ...place, holder });
    }
  }
}

function putLast(place: ListPosition): void {
  const move = moveLast(place);
  if (move) syncedKind(move.table)?.restore.move?.(place.record, move.value as never);
}

function withQueued(order: ListOrder): ListOrder {
  for (const change of queuedPlaces()) order.take(changeOf(change));
  return order;
}

function moveLast({ record: id, holder }: ListPosition) {
  const saved = findRecord(id);
  const [table, type] = (saved && MOVES[saved.table]) ?? [];
  if (!table) return undefined;
  const place =
    table === 'terminal'
      ? { targetGroupId: holder, targetSort: LAST_POSITION }
      : { entityId: id, newParentId: holder ?? '', newIndex: LAST_POSITION };
  return { table, value: { id, type, ...place } };
}
