import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';

/** The data of each queue of transfers, apart from its tasks. */
export const TransferQueue = sqliteTable('transfer_queues', {
  name: text('name').primaryKey().notNull(),
  schemaVersion: integer('schema_version').notNull(),
  /** A number that grows with each change of the queue. */
  revision: integer('revision').notNull(),
  /** JSON. */
  settings: text('settings').notNull(),
});

/** The tasks of all queues, one row each. */
export const TransferTask = sqliteTable(
  'transfer_tasks',
  {
    /** The order in which the tasks were created. */
    position: integer('position').primaryKey(),
    queue: text('queue').notNull(),
    taskId: text('task_id').notNull(),
    /** JSON. */
    record: text('record').notNull(),
  },
  (table) => [uniqueIndex('transfer_tasks_id').on(table.queue, table.taskId)],
);
