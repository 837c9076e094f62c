import { eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { Command, CommandGroup } from '../../entity/command';
import type { CommandTreeNode, SavedCommand } from '../../types/saved_command';
import { addQueue } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { buildTree } from '../ordered_tree/tree';
import { checkParent, groupOrTop, listCommandGroups, readGroup } from './command_groups';
import { positions } from './positions';

export interface CommandFields {
  name: string;
  value: string;
  /** Without a group the command stands at the top level. */
  groupId?: string | null | undefined;
}

/** A saved command of a given id is replaced; it stays where it is, or goes last in its new group. */
export function addCommand(fields: CommandFields, givenId?: string, restore = false): void {
  requireText(fields);
  requireHandle('dataSource').transaction((tx) => {
    const id = givenId || newId();
    const row = { id, name: fields.name, value: fields.value, groupId: existingGroup(tx, fields, restore) };
    saveRow(tx, Command, row);
    positions.settle(tx, 'command', id, row.groupId);
    if (!restore) addQueue('command', 'insert', findRow(tx, Command, id) ?? row, tx);
  });
}

export function updateCommand(id: string, fields: CommandFields, restore = false): void {
  requireText(fields);
  requireHandle('dataSource').transaction((tx) => {
    const groupId = existingGroup(tx, fields, restore);
    if (!findRow(tx, Command, id)) throw new Refusal('命令不存在');
    positions.get(tx, 'command', id);
    positions.settle(tx, 'command', id, groupId);
    const change = { name: fields.name, value: fields.value, groupId };
    updateRow(tx, Command, id, change);
    if (!restore) addQueue('command', 'update', { id, ...change }, tx);
  });
}

export function deleteCommand(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    readCommand(tx, id);
    positions.remove(tx, positions.get(tx, 'command', id));
    tx.delete(Command).where(eq(Command.id, id)).run();
    if (!restore) addQueue('command', 'delete', { id }, tx);
  });
}

/** Moves a command or a group to a place that counts from 1, as near to it as there is. */
export function moveInCommandTree(
  entityId: string,
  type: 'command' | 'group',
  newParentId: string,
  wanted: number,
  restore = false,
): void {
  requireHandle('dataSource').transaction((tx) => {
    const position = positions.get(tx, type, entityId);
    if (type === 'group') checkParent(tx, entityId, newParentId);
    else if (newParentId !== '') readGroup(tx, newParentId);
    const newIndex = positions.move(tx, position, newParentId, wanted);
    if (newIndex === undefined) return;
    if (newParentId !== position.parentId) {
      if (type === 'group') updateRow(tx, CommandGroup, entityId, { parentId: newParentId });
      else updateRow(tx, Command, entityId, { groupId: newParentId });
    }
    if (!restore) addQueue('command', 'move', { id: entityId, entityId, type, newParentId, newIndex }, tx);
  });
}

export const getCommand = (id: string) => readCommand(requireHandle('dataSource'), id);

export const listCommands = () => requireHandle('dataSource').select().from(Command).all();

export function commandTree(parentId?: string): CommandTreeNode[] {
  const commands = new Map(listCommands().map((command) => [command.id, command]));
  const groups = new Map(listCommandGroups().map((group) => [group.id, group]));
  const rows = positions.all(requireHandle('dataSource'));
  return buildTree<CommandTreeNode>(
    rows,
    ({ type, entityId, sort }, children) => {
      const command = type === 'command' ? commands.get(entityId) : undefined;
      if (command) return { type: 'command', sort, ...command };
      const group = type === 'group' ? groups.get(entityId) : undefined;
      if (!group) return undefined;
      return {
        type: 'group',
        sort,
        id: group.id,
        name: group.name,
        parentId: group.parentId,
        children: children(),
      };
    },
    parentId,
  );
}

function readCommand(tx: Transaction, id: string): SavedCommand {
  const command = findRow(tx, Command, id);
  if (!command) throw new Refusal('命令信息不存在');
  return command;
}

function existingGroup(tx: Transaction, { groupId }: CommandFields, restore: boolean): string {
  if (restore) return groupOrTop(tx, groupId);
  return groupId ? readGroup(tx, groupId).id : '';
}

function requireText({ name, value }: CommandFields): void {
  if (!name) throw new Refusal('名称不能为空');
  if (!value) throw new Refusal('命令不能为空');
}
