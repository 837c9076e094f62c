import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/**
 * Notes that one sync leaves for the next. They are about:
 * - own changes that will come back from the cloud;
 * - changes from other devices that have failed, or that are about a record deleted here;
 * - deletions that may have gone too far;
 * - records that belong to another account, or that the history creates anew;
 * - how far the history has been taken over, also at a sign-out;
 * - the lists, the ages of fields and the times of their last changes, as the sync has left them.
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
    /** The account that the record or the position belongs to. */
    account: text('account').notNull().default(''),
    serverSeq: integer('server_seq').notNull().default(0),
  },
  (table) => [index('cloud_sync_notes_ext_id').on(table.extId)],
);
