import { text } from 'drizzle-orm/sqlite-core';

/** The columns that every table of both databases starts with. */
export const baseColumns = {
  id: text('id').primaryKey().notNull(),
  createdTime: text('created_time').notNull().default(''),
  updatedTime: text('updated_time').notNull().default(''),
};
