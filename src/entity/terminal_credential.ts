import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Shared logins, which many hosts can use. */
export const TerminalCredential = sqliteTable('terminal_credentials', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  /** 0 is a password, 1 a private key. */
  auType: integer('au_type').notNull().default(0),
  user: text('user').notNull().default(''),
  pass: encryptedText('pass').notNull().default(''),
  privateKey: encryptedText('private_key').notNull().default(''),
  passphrase: encryptedText('passphrase').notNull().default(''),
});
