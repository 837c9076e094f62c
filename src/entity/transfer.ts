import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';

/** What each queue of transfers keeps beside its tasks. */
export const TransferQueue = sqliteTable('transfer_queues', {
  name: text('name').primaryKey().notNull(),
  schemaVersion: integer('schema_version').notNull(),
  /** Counts the queue's changes. */
  revision: integer('revision').notNull(),
  /** JSON. */
  settings: text('settings').notNull(),
});

/** The tasks of all queues, one row each. */
export const TransferTask = sqliteTable(
  'transfer_tasks',
  {
    /** The order in which they came. */
    position: integer('position').primaryKey(),
    queue: text('queue').notNull(),
    taskId: text('task_id').notNull(),
    /** JSON. */
    record: text('record').notNull(),
  },
  (table) => [uniqueIndex('transfer_tasks_id').on(table.queue, table.taskId)],
);
