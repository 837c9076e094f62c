/** How the lists that a person sees here follow those of the cloud. */
import { and, eq, getTableName, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import type { Transaction } from '../database/open';
import { insertRow } from '../database/rows';
import { changeOf } from './changes';
import { ListOrder } from './list_order';
import { isLegible, queuedChanges } from './queue';
import { ownerOf } from './record_owners';
import { namedId, type Places } from './synced_kind';
import { syncedKinds } from './synced_records';

interface Row {
  /** Of the row that holds the place. */
  id: string;
  record: string;
  sort: number;
}

const orderOf = (account: string) => and(eq(CloudSyncNote.kind, 'order'), eq(CloudSyncNote.account, account));

/** Earlier versions have kept none: then the lists are taken as they are seen here. */
export function readOrder(account: string, position: number): ListOrder {
  const database = requireHandle('dataSource');
  const note = database.select().from(CloudSyncNote).where(orderOf(account)).get();
  if (note && isLegible(note)) return new ListOrder(JSON.parse(note.value), note.serverSeq);
  if (position === 0) return new ListOrder([], 0);
  const lists = allPlaces().flatMap((places) =>
    shownLists(database, places).map(([name, rows]): [string, string[]] => [
      name,
      rows.map(({ record }) => record).filter((id) => ownerOf(database, id) === undefined),
    ]),
  );
  return new ListOrder(lists, position);
}

export function saveOrder(account: string, order: ListOrder): void {
  const database = requireHandle('dataSource');
  database.delete(CloudSyncNote).where(orderOf(account)).run();
  insertRow(database, CloudSyncNote, {
    ...{ id: newId(), kind: 'order', account, serverSeq: order.position },
    ...{ tableName: '', extId: '', action: '', value: JSON.stringify(order.entries()) },
  });
}

/** Shows the lists of the cloud, changed by what is still to be sent. */
export function showOrder(order: ListOrder): void {
  const lists = order.after(queuedChanges().map(changeOf)).entries();
  const ranks = new Map(lists.flatMap(([, ids]) => ids).map((id, rank) => [id, rank]));
  requireHandle('dataSource').transaction((tx) => {
    for (const places of allPlaces()) {
      const moved = shownLists(tx, places).flatMap(([, rows]) => moveKnown(rows, ranks));
      if (moved.length > 0) numberRows(tx, places, moved);
    }
  });
}

/** What the account doesn't know, since it is another one's, keeps its place. */
function moveKnown(rows: Row[], ranks: Map<string, number>): [id: string, sort: number][] {
  const rankOf = ({ record }: Row) => ranks.get(record) ?? -1;
  const known = rows.filter((row) => rankOf(row) >= 0).toSorted((one, other) => rankOf(one) - rankOf(other));
  const next = known.values();
  const shown = rows.map((row) => (rankOf(row) >= 0 ? (next.next().value ?? row) : row));
  return shown.flatMap(({ id, sort }, at) => (sort === at + 1 ? [] : [[id, at + 1]]));
}

const allPlaces = () => [...new Set(syncedKinds.flatMap(([, { places }]) => places ?? []))];

function shownLists(tx: Transaction, { rows, record, holder }: Places): [name: string, rows: Row[]][] {
  const saved = tx
    .select({ id: rows.id, record, holder, sort: rows.sort })
    .from(rows)
    .orderBy(rows.sort, sql`${rows}.rowid`)
    .all() as (Row & { holder: string | null })[];
  const lists = new Map<string, Row[]>();
  for (const row of saved) {
    const name = `${getTableName(rows)}/${namedId(row.holder)}`;
    const list = lists.get(name);
    if (list) list.push(row);
    else lists.set(name, [row]);
  }
  return [...lists];
}

function numberRows(tx: Transaction, { rows }: Places, numbers: [id: string, sort: number][]): void {
  const places = sql`json_each(${JSON.stringify(Object.fromEntries(numbers))}) AS place`;
  tx.run(sql`UPDATE ${rows} SET sort = place.value FROM ${places} WHERE ${rows.id} = place.key`);
}
