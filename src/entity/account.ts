import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The lock screen of this installation. It has one row, which is never synced. */
export const Account = sqliteTable('accounts', {
  ...baseColumns,
  /**
   * A hash of the password; empty while there is none. While the lock is on, this is the key of all secrets,
   * encrypted by the password.
   */
  password: text('password').notNull().default(''),
  /** 1 while the lock is on, which needs a password. */
  status: integer('status').notNull().default(0),
  /** The keys of earlier locks, encrypted by the present key. */
  formerKeys: text('former_keys').notNull().default(''),
  /**
   * Earlier locks whose password was forgotten, as JSON. A person who remembers the password later gets its
   * secrets back.
   */
  forgotten: text('forgotten').notNull().default(''),
});
