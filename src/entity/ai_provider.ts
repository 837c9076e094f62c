import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** Saved AI providers. */
export const AiProvider = sqliteTable('ai_providers', {
  ...baseColumns,
  /** 0 none, 1 through the saved proxy. */
  proxyType: integer('proxy_type').notNull().default(0),
  proxyId: text('proxy_id').notNull().default(''),
});
