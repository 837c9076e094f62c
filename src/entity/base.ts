import { text } from 'drizzle-orm/sqlite-core';

/** The columns with which most tables begin. */
export const baseColumns = {
  id: text('id').primaryKey().notNull(),
  createdTime: text('created_time').notNull().default(''),
  updatedTime: text('updated_time').notNull().default(''),
};
