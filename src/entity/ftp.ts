import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText, lockedText } from './encrypted';
import { groupTable, positionTable } from './positions';

/** Saved FTP connections. The meanings of the numbers are in `types/saved_ftp.ts`. */
export const FtpConnection = sqliteTable('ftp_connections', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  host: text('host').notNull().default(''),
  port: integer('port').notNull().default(21),
  user: text('user').notNull().default(''),
  pass: encryptedText('pass').notNull().default(''),
  anonymous: integer('anonymous').notNull().default(0),
  secure: integer('secure').notNull().default(0),
  /** In seconds. */
  timeout: integer('timeout').notNull().default(15),
  keepAlive: integer('keep_alive').notNull().default(0),
  /** In seconds. */
  keepAliveInterval: integer('keep_alive_interval').notNull().default(30),
  ipProtocol: integer('ip_protocol').notNull().default(0),
  /** An empty id stands for the top level. */
  groupId: text('group_id'),
  proxyType: integer('proxy_type').notNull(),
  /** The proxy may have been deleted since. */
  proxyId: text('proxy_id'),
  remark: lockedText('remark').notNull().default(''),
});

export const FtpGroup = groupTable('ftp_groups');

/** The order of connections and their groups. */
export const FtpSort = positionTable('ftp_sorts');
