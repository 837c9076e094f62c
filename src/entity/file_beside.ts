import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';

/** What lies for a time beside somebody's files, here and on servers. */
export const FileBesideEntity = sqliteTable(
  'files_beside',
  {
    id: text('id').primaryKey().notNull(),
    /** This machine, or a server as one login reaches it. */
    place: text('place').notNull(),
    /** JSON, since a path may hold what is no UTF-8. */
    record: text('record').notNull(),
  },
  (table) => [index('files_beside_place').on(table.place)],
);
