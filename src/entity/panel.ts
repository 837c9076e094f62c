import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** The saved panel servers. */
export const Panel = sqliteTable('panels', {
  ...baseColumns,
  title: text('title').notNull().default(''),
  url: text('url').notNull().default(''),
  secretKey: encryptedText('secret_key').notNull().default(''),
  token: encryptedText('token').notNull().default(''),
  /** Empty for none, as is the proxy. */
  groupId: text('group_id').notNull().default(''),
  proxyId: text('proxy_id').notNull().default(''),
  /** Counts from 1 within the group. */
  sort: integer('sort').notNull().default(0),
  /** What the panel showed when it was bound; empty until then. It stays in the main process. */
  certificate: text('certificate').notNull().default(''),
});

/** Groups of panels, all on one level. */
export const PanelGroup = sqliteTable('panel_groups', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  sort: integer('sort').notNull().default(0),
});
