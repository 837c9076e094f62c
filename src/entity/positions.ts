import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** Creates the table of groups for a tree in which groups and records stand mixed. */
export const groupTable = <Name extends string>(name: Name) =>
  sqliteTable(name, {
    ...baseColumns,
    name: text('name').notNull().default(''),
    /** An empty id stands for the top level. */
    parentId: text('parent_id'),
  });

/** Creates the table for the order in such a tree, with one row for each group and each record. */
export const positionTable = <Name extends string>(name: Name) =>
  sqliteTable(
    name,
    {
      ...baseColumns,
      /** "group", or the kind of record that the tree has. */
      type: text('type').notNull().default('ftp'),
      entityId: text('entity_id').notNull(),
      /** The group that contains this item; an empty id stands for the top level. */
      parentId: text('parent_id'),
      /** The position among all items with the same parent, from 1. */
      sort: integer('sort').notNull().default(0),
    },
    (table) => [
      index(`${name}_entity`).on(table.entityId),
      index(`${name}_place`).on(table.parentId, table.sort),
    ],
  );
