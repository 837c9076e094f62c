/**
 * Changes in the queue that only a forgotten passphrase could decrypt. What the saved records still tell of
 * them is sent all the same.
 */
import { asc, eq, getTableColumns, sql } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import { withCompanions } from '../../rules/changed_fields';
import type { Transaction } from '../database/open';
import { readAccount } from '../lock_screen/lock_copy';
import { decryptSecret, isOutdated } from '../secrets/cipher';
import type { ChangeTimes } from './change';
import { queueMoveAgain } from './first_order';
import { isWaiting, type QueuedChange, written } from './queue';
import { findWhole, lacksSecret, nameOfRecord, unreadableOf } from './synced_records';

/**
 * Call this before a sync, which compares the queued changes with those that arrive. Gives the names of the
 * records that have lost a change. New records that lack a secret stay queued until it is entered again.
 */
export function renewUnreadable(): string[] {
  if (!readAccount()?.forgotten) return [];
  return requireHandle('dataSource').transaction((tx) => {
    const changes = findUnreadable(tx);
    const isNew = new Set(changes.filter(({ action }) => action === 'insert').map(({ extId }) => extId));
    const lost = new Set<string>();
    for (const change of changes) {
      const { id, action, extId, tableName, seq } = change;
      if (action === 'insert' && lacksSecret(tableName, extId)) continue;
      const isRow = eq(CloudSync.id, id);
      const value = retell(tx, change);
      if (value) tx.update(CloudSync).set(written(action, value)).where(isRow).run();
      else tx.delete(CloudSync).where(isRow).run();
      if (action === 'move') queueMoveAgain(tx, extId, seq ?? undefined);
      // For a record that is still queued as new nothing is lost, since it is sent as it is by then.
      const isLess = action === 'update' && value?.changed?.length !== outlineOf(change).changed?.length;
      if (isLess && !isNew.has(extId)) lost.add(nameOfRecord(extId));
    }
    return [...lost].filter((name) => name !== '');
  });
}

function findUnreadable(tx: Transaction): QueuedChange[] {
  const stored = sql<string>`${CloudSync.value}`;
  const waiting = tx
    .select({ ...getTableColumns(CloudSync), value: stored })
    .from(CloudSync)
    .where(isWaiting());
  const changes = waiting.orderBy(asc(CloudSync.seq)).all();
  return changes.filter(({ value }) => isOutdated(value) && decryptSecret(value) === null);
}

interface Outline {
  changed?: string[];
  changedAt?: ChangeTimes;
}

const outlineOf = ({ outline }: QueuedChange): Outline => JSON.parse(outline ?? '{}');

/** Makes the change anew from the saved record; undefined when nothing is left of it. */
function retell(
  tx: Transaction,
  change: QueuedChange,
): (Outline & { id: string; value?: unknown }) | undefined {
  const { action, extId: id, tableName } = change;
  const { changed, changedAt } = outlineOf(change);
  if (action === 'delete') return { id };
  if (action === 'config') return { id, value: requireHandle('store').get(id), changed, changedAt };
  const record = action === 'move' ? undefined : findWhole(tx, tableName, id);
  if (!record || action === 'insert') return record && { ...record, changed, changedAt };
  const unreadable = unreadableOf(tableName, id);
  const lost = withCompanions(
    changed ?? [],
    unreadable.filter((name) => changed?.includes(name)),
  );
  const left = changed?.filter((name) => !lost.includes(name)) ?? [];
  return left.length > 0 ? { ...record, changed: left, changedAt } : undefined;
}
