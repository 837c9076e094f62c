import { eq, inArray } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { groupTable, positionTable } from '../../entity/positions';
import type { GroupNode, SavedGroup, TreeNode } from '../../types/ordered_tree';
import { addQueue, queueDeletions, queueUpdate } from '../cloud/queue';
import { countForeignAhead } from '../cloud/record_owners';
import type { SyncedTable } from '../cloud/synced_records';
import type { Transaction } from '../database/open';
import { type Entity, findRow, saveRow, updateRow } from '../database/rows';
import type { ListPositions } from './list_positions';
import { Positions } from './positions';
import { buildTree, LAST_POSITION, openRing, requireOutside, subtreeIds } from './tree';

interface Tables<Type extends string> {
  /** The name of this tree's records in positions and on the page. */
  type: Type;
  records: Entity & { groupId: SQLiteColumn };
  groups: ReturnType<typeof groupTable<string>>;
  positions: ReturnType<typeof positionTable<string>>;
  /** The names of the tables in the cloud. */
  synced: { records: SyncedTable; groups: SyncedTable };
}

/**
 * A tree of saved records of one kind and their groups, which a person puts in order. The groups are saved
 * here; the module of the records says which group each one belongs to.
 */
export class SavedTree<Type extends string, Saved extends { id: string }> {
  private readonly positions: Positions;
  readonly places: ListPositions;

  constructor(private readonly tables: Tables<Type>) {
    const rows = tables.positions;
    this.positions = new Positions(rows);
    this.places = { rows, record: rows.entityId, holder: rows.parentId };
  }

  /**
   * Saves a group. If one has the given id already, it is replaced, and stays where it is or goes to the end
   * of its new parent.
   */
  addGroup(
    parentId: string | null | undefined,
    name: string,
    givenId?: string,
    restore = false,
  ): { id: string } {
    requireName(name);
    const { groups, synced } = this.tables;
    return requireHandle('dataSource').transaction((tx) => {
      const id = givenId || newId();
      const parent = restore ? this.groupOrTop(tx, parentId) : parentId || '';
      this.checkParent(tx, id, parent);
      saveRow(tx, groups, { id, name, parentId: parent });
      this.positions.settle(tx, 'group', id, parent);
      if (!restore) addQueue(synced.groups, 'insert', this.readGroup(tx, id), tx);
      return { id };
    });
  }

  /** Changes a group. Without a parent it stays where it is; an empty text is the top level. */
  updateGroup(id: string, name: string, parentId?: string | null, restore = false): void {
    requireName(name);
    const { groups, synced } = this.tables;
    requireHandle('dataSource').transaction((tx) => {
      const saved = this.readGroup(tx, id);
      const wanted = parentId ?? saved.parentId ?? '';
      const parent = restore ? this.groupOrTop(tx, wanted) : wanted;
      this.checkParent(tx, id, parent);
      this.resettle(tx, 'group', id, parent);
      updateRow(tx, groups, id, { name, parentId: parent });
      if (!restore) queueUpdate(tx, synced.groups, saved, { id, name, parentId: parent });
    });
  }

  /**
   * Deletes a group with everything below it, and gives the ids of the deleted records. A deletion from
   * another device (`restore`) names each of them; anything else that is in the group here has been added
   * since, and goes to the top level.
   */
  deleteGroup(id: string, restore = false): string[] {
    const { groups, records, synced } = this.tables;
    if (restore) return this.dissolveGroup(id);
    return requireHandle('dataSource').transaction((tx) => {
      this.readGroup(tx, id);
      const position = this.positions.get(tx, 'group', id);
      const subtree = subtreeIds(tx, groups, id);
      const isBelow = inArray(records.groupId, subtree);
      const deleted = tx.select({ id: records.id }).from(records).where(isBelow).all() as { id: string }[];
      const recordIds = deleted.map((record) => record.id);
      tx.delete(records).where(isBelow).run();
      this.positions.removeGroups(tx, position, subtree);
      tx.delete(groups).where(inArray(groups.id, subtree)).run();
      queueDeletions(tx, synced.records, recordIds);
      queueDeletions(tx, synced.groups, [...subtree.filter((group) => group !== id), id]);
      return recordIds;
    });
  }

  /**
   * Moves everything in a group to the end of another one, or to the top level. Other devices aren't told.
   */
  moveContents(id: string, target: string): void {
    const inside = this.positions.all(requireHandle('dataSource')).filter(({ parentId }) => parentId === id);
    for (const { entityId, type } of inside) {
      this.move(entityId, type as Type | 'group', target, LAST_POSITION, true);
    }
  }

  private dissolveGroup(id: string): string[] {
    requireHandle('dataSource').transaction((tx) => {
      this.readGroup(tx, id);
      this.moveContents(id, '');
      this.positions.remove(tx, this.positions.get(tx, 'group', id));
      tx.delete(this.tables.groups).where(eq(this.tables.groups.id, id)).run();
    });
    return [];
  }

  getGroup(id: string): SavedGroup {
    return this.readGroup(requireHandle('dataSource'), id);
  }

  /** All groups, unsorted. */
  listGroups(): SavedGroup[] {
    return requireHandle('dataSource').select().from(this.tables.groups).all();
  }

  groupTree(): GroupNode[] {
    const groups = new Map(this.listGroups().map((group) => [group.id, group]));
    const rows = this.positions.all(requireHandle('dataSource')).filter(({ type }) => type === 'group');
    return buildTree<GroupNode>(rows, ({ entityId, sort }, children) => {
      const group = groups.get(entityId);
      return group && { id: group.id, name: group.name, sort, children: children() };
    });
  }

  /** All records, unsorted. */
  listRecords(): Saved[] {
    return requireHandle('dataSource').select().from(this.tables.records).all() as unknown as Saved[];
  }

  /** The groups and records below a group; without one, the whole tree. */
  tree(parentId?: string): TreeNode<Type, Saved>[] {
    const records = new Map(this.listRecords().map((record) => [record.id, record]));
    const groups = new Map(this.listGroups().map((group) => [group.id, group]));
    return buildTree<TreeNode<Type, Saved>>(
      this.positions.all(requireHandle('dataSource')),
      ({ type, entityId, sort }, children) => {
        const record = type === this.tables.type ? records.get(entityId) : undefined;
        if (record) return { type: this.tables.type, sort, ...record };
        const group = type === 'group' ? groups.get(entityId) : undefined;
        if (!group) return undefined;
        const { id, name, parentId: parent } = group;
        return { type: 'group', sort, id, name, parentId: parent, children: children() };
      },
      parentId,
    );
  }

  /** Moves a record or a group as near to the wanted place as possible. Places are counted from 1. */
  move(entityId: string, type: Type | 'group', target: string, wanted: number, restore = false): void {
    const { groups, records, synced } = this.tables;
    requireHandle('dataSource').transaction((tx) => {
      const newParentId = restore ? this.groupOrTop(tx, target) : target;
      const position = this.positions.get(tx, type, entityId);
      // Within a list, the order is synced as a whole, so there is nothing to do here.
      if (restore && newParentId === position.parentId) return;
      if (type === 'group') this.checkParent(tx, entityId, newParentId);
      else if (newParentId !== '') this.readGroup(tx, newParentId);
      const newIndex = this.positions.move(tx, position, newParentId, wanted);
      if (newIndex === undefined) return;
      if (newParentId !== position.parentId) {
        if (type === 'group') updateRow(tx, groups, entityId, { parentId: newParentId });
        else updateRow<Entity>(tx, records, entityId, { groupId: newParentId } as object);
      }
      if (restore) return;
      const index = newIndex - countForeignAhead(tx, this.places, entityId);
      const change = { id: entityId, entityId, type, newParentId, newIndex: index };
      addQueue(synced.records, 'move', change, tx);
    });
  }

  /**
   * The group for a record. If another device names one that is missing here, the record goes to the top
   * level.
   */
  groupFor(tx: Transaction, id: string | null | undefined, restore: boolean): string {
    if (restore) return this.groupOrTop(tx, id);
    return id ? this.readGroup(tx, id).id : '';
  }

  /** Puts a record at the end of its group, unless it is in that group already. */
  settle(tx: Transaction, id: string, groupId: string): void {
    this.positions.settle(tx, this.tables.type, id, groupId);
  }

  /** Like `settle`, but throws if the record has no place yet. */
  resettle(tx: Transaction, type: Type | 'group', id: string, groupId: string): void {
    this.positions.get(tx, type, id);
    this.positions.settle(tx, type, id, groupId);
  }

  /** Deletes a record with its place. */
  delete(tx: Transaction, id: string): void {
    const { records, type } = this.tables;
    this.positions.remove(tx, this.positions.get(tx, type, id));
    tx.delete(records).where(eq(records.id, id)).run();
  }

  /**
   * The parent that a change from another device gives to a group. Two devices may each have put one group
   * below the other; this keeps them from forming a ring.
   */
  freeParent(id: string, parentId: string | null | undefined): string | null | undefined {
    return openRing(requireHandle('dataSource'), this.tables.groups, id, parentId, (group) =>
      this.move(group, 'group', '', LAST_POSITION, true),
    );
  }

  /** Throws if the new parent doesn't exist, or is the group itself or below it. */
  private checkParent(tx: Transaction, id: string, parentId: string): void {
    if (parentId === '') return;
    if (!findRow(tx, this.tables.groups, parentId)) throw new Refusal(say('PARENT_GROUP_GONE'));
    requireOutside(tx, this.tables.groups, id, parentId);
  }

  /**
   * The group's id, or the top level if it no longer exists. Another device may name a group that was deleted
   * here since.
   */
  private groupOrTop(tx: Transaction, id: string | null | undefined): string {
    return id && findRow(tx, this.tables.groups, id) ? id : '';
  }

  private readGroup(tx: Transaction, id: string): SavedGroup {
    const group = findRow(tx, this.tables.groups, id);
    if (!group) throw new Refusal(say('GROUP_GONE'));
    return group;
  }
}

function requireName(name: string): void {
  if (!name) throw new Refusal(say('GROUP_NAME_MISSING'));
}
