/** How records that an account gets for the first time, or has again, come to their places. */
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import { listName, listsOf, type Place } from '../ordered_tree/places';
import { LAST_POSITION } from '../ordered_tree/tree';
import { changeOf } from './change';
import { SyncHistory } from './history';
import type { ListOrder } from './list_order';
import { queueChange, queuedPlaces } from './queue';
import { allPlaces, rankRecords, readOrder } from './shown_lists';
import { findRecord, type SyncedTable, syncedKind } from './synced_records';

/**
 * Records that have been queued whole come last in the lists of others, in the order in which they refer to each other.
 * Whatever that puts ahead of its place, and all that follows it here, goes last once more. So does what stands in a group
 * that the account hasn't known until now.
 */
export function findMisplaced(tx: Transaction): Place[] {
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

/** Groups move under the name of what they hold. */
const MOVES: { [Table in SyncedTable]?: [table: SyncedTable, type: string] } = {
  terminal: ['terminal', 'terminal'],
  terminal_group: ['terminal', 'group'],
  command: ['command', 'command'],
  command_group: ['command', 'group'],
  ftp_connection: ['ftp_connection', 'ftp'],
  ftp_group: ['ftp_connection', 'group'],
};

/** Nobody has moved it there just now, so it gives way to whoever has. */
export function queueLast(tx: Transaction, place: Place, seq?: number): void {
  const move = moveLast(place);
  if (move) queueChange(tx, move.table, 'move', { ...move.value, changedAt: {} }, seq);
}

/** For a move that can't be read any more. */
export function queueMoveAgain(tx: Transaction, id: string, seq?: number): void {
  const places = allPlaces().flatMap((all) => listsOf(tx, all).flat());
  const place = places.find(({ record }) => record === id);
  if (place) queueLast(tx, place, seq);
}

/**
 * Groups that the account has, and that were another one's here until now. That one may have deleted them, which has put to
 * the top what goes back into them now; and what was dragged into them here stands there on all devices from now on.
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

function putLast(place: Place): void {
  const move = moveLast(place);
  if (move) syncedKind(move.table)?.restore.move?.(place.record, move.value as never);
}

function withQueued(order: ListOrder): ListOrder {
  for (const change of queuedPlaces()) order.take(changeOf(change));
  return order;
}

function moveLast({ record: id, holder }: Place) {
  const saved = findRecord(id);
  const [table, type] = (saved && MOVES[saved.table]) ?? [];
  if (!table) return undefined;
  const place =
    table === 'terminal'
      ? { targetGroupId: holder, targetSort: LAST_POSITION }
      : { entityId: id, newParentId: holder ?? '', newIndex: LAST_POSITION };
  return { table, value: { id, type, ...place } };
}
