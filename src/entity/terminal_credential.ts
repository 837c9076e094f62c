import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Logins that are kept once and used by many hosts. */
export const TerminalCredential = sqliteTable('terminal_credentials', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  /** 0 password, 1 private key. */
  auType: integer('au_type').notNull().default(0),
  user: text('user').notNull().default(''),
  pass: encryptedText('pass').notNull().default(''),
  privateKey: encryptedText('private_key').notNull().default(''),
  passphrase: encryptedText('passphrase').notNull().default(''),
});
