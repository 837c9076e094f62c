import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The groups of a tree in which groups and what they hold stand mixed. */
export const groupTable = <Name extends string>(name: Name) =>
  sqliteTable(name, {
    ...baseColumns,
    name: text('name').notNull().default(''),
    /** The empty text is the top level. */
    parentId: text('parent_id'),
  });

/** The order of such a tree: one row for each group and each record. */
export const positionTable = <Name extends string>(name: Name) =>
  sqliteTable(
    name,
    {
      ...baseColumns,
      /** "group", or the kind of record that the groups hold. */
      type: text('type').notNull().default('ftp'),
      entityId: text('entity_id').notNull(),
      /** The group that holds it; the empty text is the top level. */
      parentId: text('parent_id'),
      /** Counts from 1 over everything with the same parent. */
      sort: integer('sort').notNull().default(0),
    },
    (table) => [
      index(`${name}_entity`).on(table.entityId),
      index(`${name}_place`).on(table.parentId, table.sort),
    ],
  );
