import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Proxy servers that are kept once and used by many records. */
export const SavedProxy = sqliteTable('proxies', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  host: text('host').notNull().default(''),
  port: integer('port').notNull().default(0),
  /** 0 HTTP, 1 HTTPS, 2 SOCKS5. */
  protocol: integer('protocol').notNull().default(0),
  /** Empty means no login. */
  user: text('user').notNull().default(''),
  pass: encryptedText('pass').notNull().default(''),
});
