import { and, eq, max } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { CloudSync } from '../../entity/cloud_sync';
import type { Transaction } from '../database/open';
import { insertRow } from '../database/rows';

export type SyncedTable =
  | 'config'
  | 'command'
  | 'command_group'
  | 'proxy'
  | 'terminal'
  | 'terminal_group'
  | 'terminal_credential'
  | 'ftp_connection'
  | 'ftp_group'
  | 'ai_provider'
  | 'ai_model';
export type SyncAction = 'insert' | 'update' | 'delete' | 'move' | 'config';

export const SyncState = { Pending: 0, Synced: 1, Failed: 2 } as const;

/**
 * Queues a change of a synced record for the cloud, in the transaction that makes the change. Until
 * the first snapshot nothing is queued, since that takes in every record anyway. It never fails: the
 * change itself must stand even when it cannot be queued.
 */
export function addQueue<T extends { id: string }>(
  table: SyncedTable,
  action: SyncAction,
  value: T,
  tx: Transaction | null,
  initialized = false,
): void {
  try {
    if (!initialized && requireHandle('store').get('cloud.sync.initialized') !== 1) return;
    const database = tx ?? requireHandle('dataSource');
    database.transaction((inner) => {
      // What the new change makes pointless is not sent any more.
      if (action !== 'insert') {
        const sameRecord = and(eq(CloudSync.extId, value.id), eq(CloudSync.synced, SyncState.Pending));
        inner
          .delete(CloudSync)
          .where(action === 'delete' ? sameRecord : and(sameRecord, eq(CloudSync.action, action)))
          .run();
      }
      const last = inner
        .select({ seq: max(CloudSync.seq) })
        .from(CloudSync)
        .get();
      insertRow(inner, CloudSync, {
        id: newId(),
        tableName: table,
        extId: value.id,
        action,
        value: JSON.stringify(value),
        synced: SyncState.Pending,
        seq: (last?.seq ?? 0) + 1,
      });
    });
  } catch (error) {
    console.error('cloud sync queue error:', error);
  }
}
