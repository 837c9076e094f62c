import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/**
 * What one sync leaves for the next: changes of our own that will come back, foreign ones that failed or came for
 * something that is deleted here, deletions that may have gone too far, records that belong to another account, or that
 * the history makes anew, how far it has been taken over, also at a sign-out, and the lists, the ages of fields and the
 * times of their last changes as it has left them.
 */
export const CloudSyncNote = sqliteTable(
  'cloud_sync_notes',
  {
    ...baseColumns,
    kind: text('kind', {
      enum: [
        'sent',
        'failed',
        'missed',
        'doubtful',
        'unknown',
        'remade',
        'position',
        'taken',
        'left',
        'order',
        'ages',
        'times',
      ],
    }).notNull(),
    tableName: text('table_name').notNull(),
    extId: text('ext_id').notNull(),
    action: text('action').notNull(),
    value: encryptedText('value').notNull(),
    /** Whose record or position it is. */
    account: text('account').notNull().default(''),
    serverSeq: integer('server_seq').notNull().default(0),
  },
  (table) => [index('cloud_sync_notes_ext_id').on(table.extId)],
);
