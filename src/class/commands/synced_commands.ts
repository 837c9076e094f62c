import { requireHandle } from '../../common/common';
import { Command, CommandGroup } from '../../entity/command';
import { oldestFirst, parentGroupsFirst, type SyncedKind } from '../cloud/synced_kind';
import { LAST_POSITION, openRing } from '../ordered_tree/tree';
import { addCommandGroup, deleteCommandGroup, updateCommandGroup } from './command_groups';
import { addCommand, type CommandFields, deleteCommand, moveInCommandTree, updateCommand } from './commands';

interface GroupFields {
  name: string;
  parentId?: string | null;
}

interface Move {
  type: 'command' | 'group';
  newParentId: string;
  newIndex: number;
}

export const syncedCommands: SyncedKind = {
  entity: Command,
  list: oldestFirst(Command),
  restore: {
    insert: (id, fields: CommandFields) => addCommand(fields, id, true),
    update: (id, fields: CommandFields) => updateCommand(id, fields, true),
    delete: (id) => deleteCommand(id, true),
    move: (id, { type, newParentId, newIndex }: Move) => {
      const parent = type === 'group' ? freeParent(id, newParentId) : newParentId;
      moveInCommandTree(id, type, parent ?? '', newIndex, true);
    },
  },
};

export const syncedCommandGroups: SyncedKind = {
  entity: CommandGroup,
  list: parentGroupsFirst(CommandGroup),
  restore: {
    insert: (id, { name, parentId }: GroupFields) => addCommandGroup(parentId, name, id, true),
    update: (id, { name, parentId }: GroupFields) =>
      updateCommandGroup(id, name, freeParent(id, parentId), true),
    delete: (id) => deleteCommandGroup(id, true),
  },
};

const freeParent = (id: string, parentId: string | null | undefined) =>
  openRing(requireHandle('dataSource'), CommandGroup, id, parentId, (group) =>
    moveInCommandTree(group, 'group', '', LAST_POSITION, true),
  );
