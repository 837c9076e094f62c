import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { positionTable } from './positions';

/** Shell commands that are kept for reuse. */
export const Command = sqliteTable('commands', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  value: text('value').notNull().default(''),
  /** The empty text is the top level. */
  groupId: text('group_id'),
});

export const CommandGroup = sqliteTable('command_groups', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  /** The empty text is the top level. */
  parentId: text('parent_id'),
});

/** The order of commands and their groups. */
export const CommandSort = positionTable('command_sorts');
