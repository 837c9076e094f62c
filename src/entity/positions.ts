import { integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/**
 * A table that keeps the order of a tree in which groups and what they hold stand mixed. There is one
 * row for each of them.
 */
export const positionTable = <Name extends string>(name: Name) =>
  sqliteTable(name, {
    ...baseColumns,
    /** "group", or the kind of record that the groups hold. */
    type: text('type').notNull().default('ftp'),
    entityId: text('entity_id').notNull(),
    /** The group that holds it; the empty text is the top level. */
    parentId: text('parent_id'),
    /** Counts from 1 over everything with the same parent. */
    sort: integer('sort').notNull().default(0),
  });
