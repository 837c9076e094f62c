import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';

/** Temporary files next to a person's files, here and on servers. */
export const FileBesideEntity = sqliteTable(
  'files_beside',
  {
    id: text('id').primaryKey().notNull(),
    /** The machine: this one, or a server as a certain login reaches it. */
    place: text('place').notNull(),
    /** JSON, because a path may contain bytes that aren't valid UTF-8. */
    record: text('record').notNull(),
  },
  (table) => [index('files_beside_place').on(table.place)],
);
