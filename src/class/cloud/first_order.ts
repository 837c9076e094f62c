/** How records that an account gets for the first time, or has again, come to their places. */
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import { listName, listsOf, type Place } from '../ordered_tree/places';
import { LAST_POSITION } from '../ordered_tree/tree';
import { changeOf } from './changes';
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
        rankAt(at) < rankAt(at - 1) || !order.isIn(listName(places, holder), record),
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

export function queueLast(tx: Transaction, place: Place, seq?: number): void {
  const move = moveLast(place);
  if (move) queueChange(tx, move.table, 'move', move.value, seq);
}

/**
 * Another account may have deleted these groups here, and what they held has gone to the top. With the account that still
 * has them it goes back.
 */
export function refillGroups(order: ListOrder, groups: string[]): void {
  const database = requireHandle('dataSource');
  const lists = withQueued(order.copy());
  for (const places of allPlaces()) {
    const top = listsOf(database, places).find(([first]) => !first?.holder) ?? [];
    const atTop = new Map(top.map((place) => [place.record, place]));
    for (const holder of groups) {
      for (const record of lists.recordsIn(listName(places, holder))) {
        const place = atTop.get(record);
        const move = place && moveLast({ ...place, holder });
        if (move) syncedKind(move.table)?.restore.move?.(record, move.value as never);
      }
    }
  }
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
