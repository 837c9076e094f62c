/** Makes changes to a tree that come from another device. */
import type { groupTable } from '../../entity/positions';
import { namedId, parentGroupsFirst, type SyncedKind } from '../cloud/synced_kind';
import type { SavedTree } from './saved_tree';

/**
 * Of a record just the id matters here, so one type serves trees of different records.
 */
type AnyTree<Type extends string> = SavedTree<Type, { id: string }>;

interface GroupFields {
  name: string;
  parentId?: string | null;
}

interface Move<Type extends string> {
  type: Type | 'group';
  newParentId: string;
  newIndex: number;
}

export const syncedGroups = (
  groups: ReturnType<typeof groupTable<string>>,
  tree: AnyTree<string>,
): SyncedKind => ({
  entity: groups,
  list: parentGroupsFirst(groups),
  places: tree.places,
  doubles: {
    identity: ({ name, parentId }: GroupFields) => [name, namedId(parentId)],
    replace: (id, by) => tree.moveContents(id, by),
  },
  restore: {
    insert: (id, { name, parentId }: GroupFields) => tree.addGroup(parentId, name, id, true),
    // Another device may have put the new parent below this very group, so the parent goes through
    // `freeParent` before it is stored. An insert takes it as it comes.
    update: (id, { name, parentId }: GroupFields) =>
      tree.updateGroup(id, name, tree.freeParent(id, parentId), true),
    delete: (id) => void tree.deleteGroup(id, true),
  },
});

/** Groups are moved under the table name of the records that they hold. */
export const restoreMove =
  <Type extends string>(tree: AnyTree<Type>) =>
  (id: string, { type, newParentId, newIndex }: Move<Type>) => {
    // Only a group can come to lie below itself, so the parent of a record is used unchanged.
    const parent = type === 'group' ? tree.freeParent(id, newParentId) : newParentId;
    // The top level is the empty string, so a missing parent becomes that.
    tree.move(id, type, parent ?? '', newIndex, true);
  };
