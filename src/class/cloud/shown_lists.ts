/** Puts the lists that a person sees in the order of those in the cloud. */
import { and, eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import type { Transaction } from '../database/open';
import { insertRow } from '../database/rows';
import { type ListPosition, listName, listsOf, numberRows } from '../ordered_tree/list_positions';
import { changeOf } from './change';
import type { SyncHistory } from './history';
import { ListOrder } from './list_order';
import { isLegible, type QueuedChange, queuedPlaces } from './queue';
import { ownerOf } from './record_owners';
import { syncedKinds } from './synced_records';

export const allPlaces = () => [...new Set(syncedKinds.flatMap(([, { places }]) => places ?? []))];

const orderOf = (account: string) => and(eq(CloudSyncNote.kind, 'order'), eq(CloudSyncNote.account, account));

/**
 * The stored order of the account's lists. Undefined when an earlier version, which stores none, has taken
 * over the last changes.
 */
function findOrder({ account = '', position }: SyncHistory): ListOrder | undefined {
  const note = requireHandle('dataSource').select().from(CloudSyncNote).where(orderOf(account)).get();
  const isWhole = note && isLegible(note) && note.serverSeq >= position;
  return isWhole ? new ListOrder(JSON.parse(note.value), note.serverSeq) : undefined;
}

export function readOrder(history: SyncHistory): ListOrder {
  const { position } = history;
  return findOrder(history) ?? (position === 0 ? new ListOrder([], 0) : takeShown(position));
}

/**
 * Stores the lists as they are shown if no order is stored yet. Call this before anything more is moved here.
 */
export function keepOrder(history: SyncHistory): void {
  if (history.position > 0 && !findOrder(history)) saveOrder(history, takeShown(history.position));
}

/** The lists as they are shown here, without the records of other accounts. */
function takeShown(position: number): ListOrder {
  const database = requireHandle('dataSource');
  const lists = allPlaces().flatMap((places) =>
    listsOf(database, places).map((list): [string, string[]] => [
      listName(places, list[0]?.holder ?? ''),
      list.map(({ record }) => record).filter((id) => ownerOf(database, id) === undefined),
    ]),
  );
  return new ListOrder(lists, position);
}

export function saveOrder({ account = '' }: SyncHistory, order: ListOrder): void {
  const database = requireHandle('dataSource');
  database.delete(CloudSyncNote).where(orderOf(account)).run();
  insertRow(database, CloudSyncNote, {
    ...{ id: newId(), kind: 'order', account, serverSeq: order.position },
    ...{ tableName: '', extId: '', action: '', value: JSON.stringify(order.entries()) },
  });
}

/** Puts the shown lists in the cloud's order, changed by what still has to be sent. */
export function showOrder(order: ListOrder): void {
  requireHandle('dataSource').transaction((tx) => {
    const shown = allPlaces().flatMap((places) => listsOf(tx, places).map((list) => ({ places, list })));
    const lists = withUnsent(
      tx,
      order,
      shown.map(({ list }) => list),
    );
    const ranks = rankRecords(lists);
    for (const { places, list } of shown) {
      const ids = sortKnown(list, ranks).map(({ id }) => id);
      if (list.some(({ id, sort }, at) => id !== ids[at] || sort !== at + 1))
        numberRows(tx, places.rows, ids);
    }
  });
}

export const rankRecords = (order: ListOrder) =>
  new Map(
    order
      .entries()
      .flatMap(([, ids]) => ids)
      .map((id, rank) => [id, rank]),
  );

/**
 * The lists as they will be once everything is sent. A record that was moved here stays behind the record
 * that it stands behind, so the place in its change is counted anew.
 */
function withUnsent(tx: Transaction, order: ListOrder, shown: ListPosition[][]): ListOrder {
  const unsent = queuedPlaces();
  if (unsent.length === 0) return order;
  const lists = order.copy();
  const places = new Map(shown.flatMap((list) => list.map(({ record }, at) => [record, { list, at }])));
  const lastMoves = new Map(unsent.flatMap((one) => (one.action === 'move' ? [[one.extId, one]] : [])));
  for (const change of unsent) {
    lists.take(changeOf(change));
    const shownAt = places.get(change.extId);
    if (!shownAt || lastMoves.get(change.extId) !== change) continue;
    lastMoves.delete(change.extId);
    const place = lists.putBehind(change.extId, neighboursAhead(shownAt, lastMoves));
    if (place !== undefined) countAnew(tx, change, place);
  }
  return lists;
}

/**
 * The records ahead of one, the nearest first. They are given one by one, since the list may hold thousands.
 * Records whose own move still comes are skipped, because they will leave their place.
 */
function* neighboursAhead(
  { list, at }: { list: ListPosition[]; at: number },
  toBeMoved: Map<string, unknown>,
) {
  for (let ahead = at - 1; ahead >= 0; ahead--) {
    const id = list[ahead]?.record;
    if (id !== undefined && !toBeMoved.has(id)) yield id;
  }
}

function countAnew(tx: Transaction, { id, value }: QueuedChange, place: number): void {
  const move = JSON.parse(value);
  const counted = 'targetSort' in move ? { targetSort: place } : { newIndex: place + 1 };
  const renewed = JSON.stringify({ ...move, ...counted });
  if (renewed !== value) tx.update(CloudSync).set({ value: renewed }).where(eq(CloudSync.id, id)).run();
}

/** Sorts the records that the account knows. Those of other accounts keep their places. */
function sortKnown(list: ListPosition[], ranks: Map<string, number>): ListPosition[] {
  const rankOf = ({ record }: ListPosition) => ranks.get(record) ?? -1;
  const known = list
    .filter((place) => rankOf(place) >= 0)
    .toSorted((one, other) => rankOf(one) - rankOf(other));
  const next = known.values();
  return list.map((place) => (rankOf(place) >= 0 ? (next.next().value ?? place) : place));
}
