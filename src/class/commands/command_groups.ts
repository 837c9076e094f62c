import { inArray } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { Command, CommandGroup } from '../../entity/command';
import type { CommandGroupNode, SavedCommandGroup } from '../../types/saved_command';
import { addQueue, queueDeletions } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { buildTree, requireOutside, subtreeIds } from '../ordered_tree/tree';
import { positions } from './positions';

/** A saved group of a given id is replaced; it stays where it is, or goes last in its new parent. */
export function addCommandGroup(
  parentId: string | null | undefined,
  name: string,
  givenId?: string,
  restore = false,
): void {
  requireName(name);
  requireHandle('dataSource').transaction((tx) => {
    const id = givenId || newId();
    const parent = restore ? groupOrTop(tx, parentId) : parentId || '';
    checkParent(tx, id, parent);
    saveRow(tx, CommandGroup, { id, name, parentId: parent });
    positions.settle(tx, 'group', id, parent);
    if (!restore) addQueue('command_group', 'insert', readGroup(tx, id), tx);
  });
}

/** Without a parent the group stays where it is; the empty text is the top level. */
export function updateCommandGroup(
  id: string,
  name: string,
  parentId?: string | null,
  restore = false,
): void {
  requireName(name);
  requireHandle('dataSource').transaction((tx) => {
    const saved = readGroup(tx, id);
    const wanted = parentId ?? saved.parentId ?? '';
    const parent = restore ? groupOrTop(tx, wanted) : wanted;
    checkParent(tx, id, parent);
    positions.get(tx, 'group', id);
    positions.settle(tx, 'group', id, parent);
    updateRow(tx, CommandGroup, id, { name, parentId: parent });
    if (!restore) addQueue('command_group', 'update', { id, name, parentId: parent }, tx);
  });
}

/** Takes everything below the group with it, commands included. */
export function deleteCommandGroup(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    readGroup(tx, id);
    const position = positions.get(tx, 'group', id);
    const subtree = subtreeIds(tx, CommandGroup, id);
    const commands = tx
      .delete(Command)
      .where(inArray(Command.groupId, subtree))
      .returning({ id: Command.id })
      .all();
    positions.removeGroups(tx, position, subtree);
    tx.delete(CommandGroup).where(inArray(CommandGroup.id, subtree)).run();
    if (!restore) {
      const commandIds = commands.map((command) => command.id);
      queueDeletions(tx, 'command', commandIds);
      queueDeletions(tx, 'command_group', [...subtree.filter((group) => group !== id), id]);
    }
  });
}

export const getCommandGroup = (id: string) => readGroup(requireHandle('dataSource'), id);

export const listCommandGroups = () => requireHandle('dataSource').select().from(CommandGroup).all();

export function commandGroupTree(): CommandGroupNode[] {
  const groups = new Map(listCommandGroups().map((group) => [group.id, group]));
  const rows = positions.all(requireHandle('dataSource')).filter((position) => position.type === 'group');
  return buildTree<CommandGroupNode>(rows, ({ entityId, sort }, children) => {
    const group = groups.get(entityId);
    return group && { id: group.id, name: group.name, sort, children: children() };
  });
}

/** A group's parent may be any group outside of it, and the top level. */
export function checkParent(tx: Transaction, id: string, parentId: string): void {
  if (parentId === '') return;
  if (!findRow(tx, CommandGroup, parentId)) throw new Refusal('父级分组不存在');
  requireOutside(tx, CommandGroup, id, parentId);
}

/** A group that another device names and that is missing here has been deleted since; what it held stays. */
export function groupOrTop(tx: Transaction, id: string | null | undefined): string {
  return id && findRow(tx, CommandGroup, id) ? id : '';
}

export function readGroup(tx: Transaction, id: string): SavedCommandGroup {
  const group = findRow(tx, CommandGroup, id);
  if (!group) throw new Refusal('分组不存在');
  return group;
}

function requireName(name: string): void {
  if (!name) throw new Refusal('分组名称不能为空');
}
