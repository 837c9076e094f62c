import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The lock screen of this installation: one row, which never travels. */
export const Account = sqliteTable('accounts', {
  ...baseColumns,
  /** A hash; empty while there is no password. */
  password: text('password').notNull().default(''),
  /** 1 while the lock is on, which it can only be with a password. */
  status: integer('status').notNull().default(0),
});
