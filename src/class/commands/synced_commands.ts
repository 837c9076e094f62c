/*
 * Tells the cloud sync how to list, place and compare commands and their groups, and which
 * functions carry out a change that arrives.
 */
import { Command, CommandGroup } from '../../entity/command';
import { namedId, oldestFirst, type SyncedKind } from '../cloud/synced_kind';
import { restoreMove, syncedGroups } from '../ordered_tree/synced_tree';
import { commandTree } from './command_tree';
import { addCommand, type CommandFields, deleteCommand, updateCommand } from './commands';

export const syncedCommands: SyncedKind = {
  entity: Command,
  list: oldestFirst(Command),
  places: commandTree.places,
  doubles: {
    // Leaves out the id, so equal commands made under different ids give the same list.
    identity: ({ name, value, groupId }: CommandFields) => [name, value, namedId(groupId)],
  },
  restore: {
    // The `true` keeps the change out of the queue.
    insert: (id, fields: CommandFields) => addCommand(fields, id, true),
    update: (id, fields: CommandFields) => updateCommand(id, fields, true),
    delete: (id) => deleteCommand(id, true),
    move: restoreMove(commandTree),
  },
};

export const syncedCommandGroups = syncedGroups(CommandGroup, commandTree);
