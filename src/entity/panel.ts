import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Saved web consoles of servers. */
export const Panel = sqliteTable('panels', {
  ...baseColumns,
  title: text('title').notNull().default(''),
  url: text('url').notNull().default(''),
  secretKey: encryptedText('secret_key').notNull().default(''),
  token: encryptedText('token').notNull().default(''),
  /** Empty when the panel is in no group. An empty `proxyId` stands for no proxy. */
  groupId: text('group_id').notNull().default(''),
  proxyId: text('proxy_id').notNull().default(''),
  /** The position within the group, from 1. */
  sort: integer('sort').notNull().default(0),
  /** The certificate that the panel showed when it was bound; empty until then. It isn't sent to the page. */
  certificate: text('certificate').notNull().default(''),
});

/** Groups of panels. They have no subgroups. */
export const PanelGroup = sqliteTable('panel_groups', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  sort: integer('sort').notNull().default(0),
});
