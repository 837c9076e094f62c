import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** The queue of changes that wait for the cloud; sent rows stay, emptied. */
export const CloudSync = sqliteTable(
  'cloud_sync',
  {
    ...baseColumns,
    tableName: text('table_name').notNull().default(''),
    extId: text('ext_id').notNull().default(''),
    action: text('action').notNull().default(''),
    /** Holds passwords and private keys of hosts; empty once it has been sent. */
    value: encryptedText('value').notNull().default(''),
    synced: integer('synced').notNull().default(0),
    /** Whose change it is, once another account has been signed in; empty for the account of now. */
    account: text('account').notNull().default(''),
    seq: integer('seq'),
    /** The group and the fields that the change names, with their times, as JSON: no secrets. Null where only `value` says it. */
    outline: text('outline'),
  },
  (table) => [
    index('cloud_sync_seq').on(table.seq),
    index('cloud_sync_ext_id').on(table.extId),
    // Few wait among the sent ones of years, and are looked for every half a minute.
    index('cloud_sync_waiting').on(table.seq).where(sql`synced = 0`),
  ],
);
