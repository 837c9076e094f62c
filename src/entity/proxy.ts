import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Saved proxy servers, which many records can use. */
export const SavedProxy = sqliteTable('proxies', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  host: text('host').notNull().default(''),
  port: integer('port').notNull().default(0),
  /** 0 HTTP, 1 HTTPS, 2 SOCKS5. */
  protocol: integer('protocol').notNull().default(0),
  /** Empty when the proxy needs no login. */
  user: text('user').notNull().default(''),
  pass: encryptedText('pass').notNull().default(''),
});
