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
import type { Places } from './places';
import { Positions } from './positions';
import { buildTree, LAST_POSITION, openRing, requireOutside, subtreeIds } from './tree';

interface Tables<Type extends string> {
  /** What positions and the page call a record of this tree. */
  type: Type;
  records: Entity & { groupId: SQLiteColumn };
  groups: ReturnType<typeof groupTable<string>>;
  positions: ReturnType<typeof positionTable<string>>;
  /** The names that the cloud knows. */
  synced: { records: SyncedTable; groups: SyncedTable };
}

/**
 * A tree of saved records of one kind and their groups, which a person puts in order. The groups are kept
 * here; who owns the records says where each belongs.
 */
export class SavedTree<Type extends string, Saved extends { id: string }> {
  private readonly positions: Positions;
  readonly places: Places;

  constructor(private readonly tables: Tables<Type>) {
    const rows = tables.positions;
    this.positions = new Positions(rows);
    this.places = { rows, record: rows.entityId, holder: rows.parentId };
  }

  /** A saved group of a given id is replaced; it stays where it is, or goes last in its new parent. */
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

  /** Without a parent the group stays where it is; the empty text is the top level. */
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
   * Takes everything below the group with it, and gives the ids of the records that have gone. Another device has named
   * each of them; what is in the group beyond that has come there meanwhile, and goes to the top.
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

  /** Puts whatever stands in a group last into another one, or at the top; other devices hear nothing of it. */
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

  /** Every group, in no order. */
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

  /** Every record, in no order. */
  listRecords(): Saved[] {
    return requireHandle('dataSource').select().from(this.tables.records).all() as unknown as Saved[];
  }

  /** Groups and records below a group, or all of them. */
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

  /** Moves a record or a group to a place that counts from 1, as near to it as there is. */
  move(entityId: string, type: Type | 'group', target: string, wanted: number, restore = false): void {
    const { groups, records, synced } = this.tables;
    requireHandle('dataSource').transaction((tx) => {
      const newParentId = restore ? this.groupOrTop(tx, target) : target;
      const position = this.positions.get(tx, type, entityId);
      // The order of the list comes from elsewhere as a whole.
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

  /** The group that a record is to stand in. One that another device names and that is missing is the top. */
  groupFor(tx: Transaction, id: string | null | undefined, restore: boolean): string {
    if (restore) return this.groupOrTop(tx, id);
    return id ? this.readGroup(tx, id).id : '';
  }

  /** Gives a record its place: last in its group, unless it stands there already. */
  settle(tx: Transaction, id: string, groupId: string): void {
    this.positions.settle(tx, this.tables.type, id, groupId);
  }

  /** Like `settle`, for a record that must have a place. */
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
   * The parent that a change from another device gives to a group, once no ring can close. Two devices may
   * each have put one group below the other.
   */
  freeParent(id: string, parentId: string | null | undefined): string | null | undefined {
    return openRing(requireHandle('dataSource'), this.tables.groups, id, parentId, (group) =>
      this.move(group, 'group', '', LAST_POSITION, true),
    );
  }

  /** A group's parent may be any group outside of it, and the top level. */
  private checkParent(tx: Transaction, id: string, parentId: string): void {
    if (parentId === '') return;
    if (!findRow(tx, this.tables.groups, parentId)) throw new Refusal(say('PARENT_GROUP_GONE'));
    requireOutside(tx, this.tables.groups, id, parentId);
  }

  /** A group that another device names and that is missing here has been deleted since; what it held stays. */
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
