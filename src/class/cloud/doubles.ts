/**
 * Two machines may have had the same records before they were signed in. A record that waits to be sent for
 * the first time, and equals one that has arrived, is merged into that one.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import { isLegible, isWaiting, written } from './queue';
import type { SyncedKind } from './synced_kind';
import { syncedKinds } from './synced_records';

type Saved = { id: string; remark?: string };

/** `sent` are the records that the cloud has got from this device, even if changes of them still wait. */
export function joinDoubles(arrived: Set<string>, sent: Set<string>): void {
  if (arrived.size === 0) return;
  requireHandle('dataSource').transaction((tx) => {
    const joined = new Map<string, string>();
    const isFirst = and(eq(CloudSync.action, 'insert'), isWaiting());
    const rows = tx.select({ id: CloudSync.extId }).from(CloudSync).where(isFirst).all();
    const waiting = new Set(rows.map(({ id }) => id).filter((id) => !sent.has(id) && !arrived.has(id)));
    if (waiting.size === 0) return;
    for (const [, kind] of syncedKinds) joinOfKind(tx, kind, arrived, waiting, joined);
    if (joined.size > 0) renameInQueue(tx, joined);
  });
}

function joinOfKind(
  tx: Transaction,
  { entity, list, doubles, restore }: SyncedKind,
  arrived: Set<string>,
  waiting: Set<string>,
  joined: Map<string, string>,
): void {
  if (!entity || !list || !doubles) return;
  const keyOf = (record: object) => JSON.stringify(doubles.identity(record as never));
  const saved = list(tx);
  const find = (id: string) => findRow(tx, entity, id) as Saved | undefined;
  const others = new Map<string, Saved>();
  for (const record of saved.filter((id) => arrived.has(id)).map(find)) {
    if (record) others.set(keyOf(record), record);
  }
  if (others.size === 0) return;
  for (const id of saved) {
    // The record is read again here, because its group may have been merged into another one by now.
    const record = waiting.has(id) ? find(id) : undefined;
    const key = record && keyOf(record);
    const other = key && others.get(key);
    // A record with a note of its own stays, so that no note is lost.
    if (!other || (record?.remark && record.remark !== other.remark)) continue;
    others.delete(key);
    doubles.replace?.(id, other.id);
    restore.delete?.(id, { id } as never);
    joined.set(id, other.id);
  }
}

function renameInQueue(tx: Transaction, joined: Map<string, string>): void {
  tx.delete(CloudSync)
    .where(and(inArray(CloudSync.extId, [...joined.keys()]), isWaiting()))
    .run();
  for (const { id, action, value } of tx
    .select()
    .from(CloudSync)
    .where(isWaiting())
    .all()
    .filter(isLegible)) {
    const renamed = written(
      action,
      JSON.parse(value, (_, member) => (typeof member === 'string' && joined.get(member)) || member),
    );
    if (renamed.value !== value) tx.update(CloudSync).set(renamed).where(eq(CloudSync.id, id)).run();
  }
}
