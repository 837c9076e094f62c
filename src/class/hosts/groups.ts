import { eq, inArray, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { HostGroup } from '../../types/saved_host';
import { addQueue, queueDeletions, queueUpdate } from '../cloud/queue';
import { countForeignAhead } from '../cloud/record_owners';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { LAST_POSITION } from '../ordered_tree/tree';
import { forgetDeletedHosts } from './forget';
import { hangGroup, subtreeIds } from './group_tree';
import { queueHostDeletions } from './jump_hosts';
import { groupPlaces, groupsOf, hostsOf, nextSort, placeInList, renumberList } from './order';

export type HostGroupWithParent = HostGroup & { parent: HostGroup | null };

export function addGroup(
  parentId: string | null | undefined,
  name: string,
  givenId?: string,
  restore = false,
): { id: string } {
  requireName(name);
  return requireHandle('dataSource').transaction((tx) => {
    const parent = restore ? groupOrTop(tx, parentId) : parentId || null;
    if (parent !== null && !findRow(tx, TermGroup, parent)) throw new Refusal(say('PARENT_GROUP_GONE'));
    const id = givenId || newId();
    saveRow(tx, TermGroup, { id, name, sort: nextSort(tx, groupsOf(parent)) });
    hangGroup(tx, id, parent);
    if (!restore) addQueue('terminal_group', 'insert', { ...readGroup(tx, id), parentId }, tx);
    return { id };
  });
}

export function renameGroup(id: string, name: string, restore = false): void {
  requireName(name);
  requireHandle('dataSource').transaction((tx) => {
    const saved = readGroup(tx, id);
    updateRow(tx, TermGroup, id, { name });
    if (!restore) queueUpdate(tx, 'terminal_group', saved, { id, name });
  });
}

/**
 * Deletes a group with everything below it, hosts included. A deletion from another device (`restore`) names
 * each of them; anything else that is in the group here has been added since, and goes to the top level.
 */
export function deleteGroup(id: string, restore = false): void {
  if (restore) {
    dissolveGroup(id);
    return;
  }
  const deletedHosts = requireHandle('dataSource').transaction((tx) => {
    const { parent } = readGroup(tx, id);
    const subtree = subtreeIds(tx, id);
    const isBelow = inArray(Terminal.groupId, subtree);
    const hosts = tx.select({ id: Terminal.id }).from(Terminal).where(isBelow).all();
    const hostIds = hosts.map((host) => host.id);
    queueHostDeletions(tx, hostIds);
    tx.delete(Terminal).where(isBelow).run();
    tx.delete(TermGroup).where(inArray(TermGroup.id, subtree)).run();
    renumberList(tx, groupsOf(parent?.id ?? null));
    queueDeletions(tx, 'terminal_group', [...subtree.filter((group) => group !== id), id]);
    return hostIds;
  });
  forgetDeletedHosts(deletedHosts, '终端分组');
}

function dissolveGroup(id: string): void {
  requireHandle('dataSource').transaction((tx) => {
    const { parent } = readGroup(tx, id);
    moveContents(id, null);
    tx.delete(TermGroup).where(eq(TermGroup.id, id)).run();
    renumberList(tx, groupsOf(parent?.id ?? null));
  });
}

/** Moves everything in a group to the end of another one, or to the top level. Other devices aren't told. */
export function moveContents(id: string, target: string | null): void {
  requireHandle('dataSource').transaction((tx) => {
    const inside = tx.select({ id: TermGroup.id }).from(TermGroup).where(eq(TermGroup.parentId, id)).all();
    for (const group of inside) {
      hangGroup(tx, group.id, target);
      placeInList(tx, groupsOf(target), group.id, LAST_POSITION);
    }
    tx.update(Terminal)
      .set({ groupId: target, sort: sql`${Terminal.sort} + ${nextSort(tx, hostsOf(target))}` })
      .where(eq(Terminal.groupId, id))
      .run();
    renumberList(tx, hostsOf(target));
  });
}

/** Moves a group. The position is counted from 0, and a position that doesn't exist is the end. */
export function moveGroup(
  id: string,
  targetGroupId: string | null | undefined,
  targetSort: number,
  restore = false,
): void {
  requireHandle('dataSource').transaction((tx) => {
    const from = readGroup(tx, id).parent?.id ?? null;
    const to = restore ? groupOrTop(tx, targetGroupId) : targetGroupId || null;
    // Within a list, the order is synced as a whole, so there is nothing to do here.
    if (restore && to === from) return;
    if (to !== from) {
      if (to !== null && !findRow(tx, TermGroup, to)) throw new Refusal(say('PARENT_GROUP_GONE'));
      hangGroup(tx, id, to);
    }
    placeInList(tx, groupsOf(to), id, targetSort);
    if (to !== from) renumberList(tx, groupsOf(from));
    if (restore) return;
    const sort = targetSort - countForeignAhead(tx, groupPlaces, id);
    addQueue('terminal', 'move', { id, targetGroupId, targetSort: sort, type: 'group' }, tx);
  });
}

export function getGroup(id: string): HostGroupWithParent {
  return readGroup(requireHandle('dataSource'), id);
}

export function readGroup(tx: Transaction, id: string): HostGroupWithParent {
  const row = findRow(tx, TermGroup, id);
  if (!row) throw new Refusal(say('GROUP_GONE'));
  const parent = row.parentId === null ? undefined : findRow(tx, TermGroup, row.parentId);
  return { ...toGroup(row), parent: parent ? toGroup(parent) : null };
}

/**
 * The group, or null for the top level if it no longer exists. Another device may name a group that was
 * deleted here since.
 */
export function groupOrTop(tx: Transaction, id: string | null | undefined): string | null {
  return id && findRow(tx, TermGroup, id) ? id : null;
}

export function toGroup({ parentId, ...group }: typeof TermGroup.$inferSelect): HostGroup {
  return group;
}

function requireName(name: string): void {
  if (!name) throw new Refusal(say('GROUP_NAME_MISSING'));
}
