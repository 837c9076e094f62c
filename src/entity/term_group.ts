import { integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** Groups of saved hosts. They can contain other groups, to any depth. */
export const TermGroup = sqliteTable('term_groups', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  /** The position among the groups of the same parent, from 1. */
  sort: integer('sort').notNull().default(0),
  parentId: text('parentId'),
});

/**
 * Pairs of each group with itself and with every group above it, so that a whole subtree is found by one
 * query.
 */
export const TermGroupClosure = sqliteTable(
  'term_groups_closure',
  {
    ancestorId: text('id_ancestor')
      .notNull()
      .references(() => TermGroup.id, { onDelete: 'cascade' }),
    descendantId: text('id_descendant')
      .notNull()
      .references(() => TermGroup.id, { onDelete: 'cascade' }),
  },
  (table) => [primaryKey({ columns: [table.ancestorId, table.descendantId] })],
);
