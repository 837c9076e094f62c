import { findTreeNodeByKey } from '../../widgets/lists/tree_walk';
import type { DropPlace } from '../../widgets/lists/use_row_drag';
import type { HostTreeNode } from './host_tree';

/**
 * The group and the position that a host or a group gets when it is dropped at another one. Hosts and groups
 * stand in lists of their own, hosts first; a position beyond its list means its end.
 */
export function destinationOf(
  tree: HostTreeNode[],
  dragged: HostTreeNode,
  target: HostTreeNode,
  place: DropPlace,
): { groupId: string; position: number } {
  if (place === 'inside') return { groupId: target.id, position: 0 };
  let siblings: HostTreeNode[] = [];
  findTreeNodeByKey(tree, target.key, (_node, _index, list) => {
    siblings = list.filter(({ key }) => key !== dragged.key);
  });
  const at = siblings.findIndex(({ key }) => key === target.key) + (place === 'after' ? 1 : 0);
  const hosts = siblings.filter(({ isLeaf }) => isLeaf).length;
  return { groupId: target.parentId, position: dragged.isLeaf ? at : at - hosts };
}
