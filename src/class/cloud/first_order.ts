/** How other devices learn the order of records that they get for the first time. */
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import { listName, listsOf, type Place } from '../ordered_tree/places';
import { LAST_POSITION } from '../ordered_tree/tree';
import { changeOf } from './changes';
import { SyncHistory } from './history';
import { queueChange, queuedPlaces } from './queue';
import { allPlaces, rankRecords, readOrder } from './shown_lists';
import { findRecord, type SyncedTable } from './synced_records';

/**
 * Records that have been queued whole come last in the lists of others, in the order in which they refer to each other.
 * Whatever that puts ahead of its place, and all that follows it here, goes last once more. So does what stands in a group
 * that the account hasn't known until now.
 */
export function findMisplaced(tx: Transaction): Place[] {
  const order = readOrder(new SyncHistory(requireHandle('store')));
  for (const change of queuedPlaces()) order.take(changeOf(change));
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

export function queueLast(tx: Transaction, { record: id, holder }: Place, seq?: number): void {
  const saved = findRecord(id);
  const [table, type] = (saved && MOVES[saved.table]) ?? [];
  if (!table) return;
  const place =
    table === 'terminal'
      ? { targetGroupId: holder, targetSort: LAST_POSITION }
      : { entityId: id, newParentId: holder ?? '', newIndex: LAST_POSITION };
  queueChange(tx, table, 'move', { id, type, ...place }, seq);
}
