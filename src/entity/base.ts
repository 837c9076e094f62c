import { text } from 'drizzle-orm/sqlite-core';

/** The columns that every table of both databases starts with. */
export const baseColumns = {
  id: text('id').primaryKey().notNull(),
  createdTime: text('created_time').notNull().default(''),
  updatedTime: text('updated_time').notNull().default(''),
};

const pad = (value: number, length = 2) => String(value).padStart(length, '0');

/** Local wall-clock time as "YYYY-MM-DD HH:mm:ss"; cutoffs are compared with it as text. */
export function localTime(date = new Date()): string {
  const day = [pad(date.getFullYear(), 4), pad(date.getMonth() + 1), pad(date.getDate())].join('-');
  return `${day} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part)).join(':')}`;
}
