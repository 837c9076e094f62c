import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';
import { groupTable, positionTable } from './positions';

/** Shell commands that the person has saved. */
export const Command = sqliteTable('commands', {
  ...baseColumns,
  name: text('name').notNull().default(''),
  /** The command itself. It is encrypted, since many contain a password or a token. */
  value: encryptedText('value').notNull().default(''),
  /** An empty id stands for the top level. */
  groupId: text('group_id'),
});

export const CommandGroup = groupTable('command_groups');

/** The order of commands and their groups. */
export const CommandSort = positionTable('command_sorts');
