import { commandTree } from '../class/commands/command_tree';
import { addCommand, deleteCommand, getCommand, updateCommand } from '../class/commands/commands';
import { answer, ServiceBase } from './base';

/** The saved commands, and the tree of their groups. */
export class Command extends ServiceBase {
  static add(name: string, cmd: string, groupId?: string | null, id?: string, restore = false) {
    return answer(() => addCommand({ name, value: cmd, groupId }, id, restore));
  }

  static update(id: string, name: string, cmd: string, groupId?: string | null, restore = false) {
    return answer(() => updateCommand(id, { name, value: cmd, groupId }, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteCommand(id, restore));
  }

  static get(id: string) {
    return answer(() => getCommand(id));
  }

  static list(parentId?: string) {
    return answer(() => commandTree.tree(parentId));
  }

  /** All commands, unsorted. */
  static fastList() {
    return answer(() => commandTree.listRecords());
  }

  /** Moves a command or a group. Places are counted from 1, over everything with the same parent. */
  static move(
    entityId: string,
    type: 'command' | 'group',
    newParentId: string,
    newIndex: number,
    restore = false,
  ) {
    return answer(() => commandTree.move(entityId, type, newParentId, newIndex, restore));
  }
}

/** The groups of saved commands. `Command.move` sorts them. */
export class CommandGroup extends ServiceBase {
  static add(parentId: string | null | undefined, name: string, id?: string, restore = false) {
    return answer(() => commandTree.addGroup(parentId, name, id, restore));
  }

  static update(id: string, name: string, parentId?: string | null, restore = false) {
    return answer(() => commandTree.updateGroup(id, name, parentId, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => void commandTree.deleteGroup(id, restore));
  }

  static get(id: string) {
    return answer(() => commandTree.getGroup(id));
  }

  static list() {
    return answer(() => commandTree.groupTree());
  }

  /** All groups, unsorted. */
  static fastList() {
    return answer(() => commandTree.listGroups());
  }
}
