import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The lock screen of this installation: one row, which never travels. */
export const Account = sqliteTable('accounts', {
  ...baseColumns,
  /** A hash; empty while there is no password. While the lock is on, the key of all secrets, wrapped by the password. */
  password: text('password').notNull().default(''),
  /** 1 while the lock is on, which it can only be with a password. */
  status: integer('status').notNull().default(0),
  /** Encrypted with the key in force: those of earlier locks. */
  formerKeys: text('former_keys').notNull().default(''),
  /** JSON: locks that somebody has gone on without. Who remembers the password gets their secrets back. */
  forgotten: text('forgotten').notNull().default(''),
});
