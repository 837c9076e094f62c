import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/**
 * What one sync leaves for the next: changes of our own that will come back, foreign ones that failed, and
 * records that belong to another account.
 */
export const CloudSyncNote = sqliteTable(
  'cloud_sync_notes',
  {
    ...baseColumns,
    kind: text('kind', { enum: ['sent', 'failed', 'unknown'] }).notNull(),
    tableName: text('table_name').notNull(),
    extId: text('ext_id').notNull(),
    action: text('action').notNull(),
    value: encryptedText('value').notNull(),
    /** Whose record it is. */
    account: text('account').notNull().default(''),
    serverSeq: integer('server_seq').notNull().default(0),
  },
  (table) => [index('cloud_sync_notes_ext_id').on(table.extId)],
);
