import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** The queue of changes that wait to be sent to the cloud. Sent rows are kept without their content. */
export const CloudSync = sqliteTable(
  'cloud_sync',
  {
    ...baseColumns,
    tableName: text('table_name').notNull().default(''),
    extId: text('ext_id').notNull().default(''),
    action: text('action').notNull().default(''),
    /** The changed record, which may contain passwords and private keys; empty once it has been sent. */
    value: encryptedText('value').notNull().default(''),
    synced: integer('synced').notNull().default(0),
    /**
     * The account that the change belongs to, if another one has been signed in since; empty for the present
     * account.
     */
    account: text('account').notNull().default(''),
    seq: integer('seq'),
    /**
     * The group and the fields that were changed, with their times, as JSON without secrets. Null if only
     * `value` tells them.
     */
    outline: text('outline'),
  },
  (table) => [
    index('cloud_sync_seq').on(table.seq),
    index('cloud_sync_ext_id').on(table.extId),
    // Finds the few waiting rows among all that were sent in years. That is done every half a minute.
    index('cloud_sync_waiting').on(table.seq).where(sql`synced = 0`),
  ],
);
