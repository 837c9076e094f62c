import { ancestorIdPath, findTreeNodeById } from '../widgets/lists/tree_walk';
import type { DropPlace } from '../widgets/lists/use_row_drag';

/**
 * Where a row goes that is dropped at another one: the id of its new group, and its position in it, counted
 * from 1. Groups and servers stand in one order.
 */
export function destinationOf<Node extends { id: string; children?: Node[] }>(
  tree: Node[],
  dragged: Node,
  target: Node,
  place: DropPlace,
): { parentId: string; index: number } {
  if (place === 'inside') return { parentId: target.id, index: 1 };
  const parentId = ancestorIdPath(tree, target.id).at(-1) ?? '';
  let siblings: Node[] = [];
  findTreeNodeById(tree, target.id, (_node, _index, list) => {
    siblings = list.filter(({ id }) => id !== dragged.id);
  });
  const at = siblings.findIndex(({ id }) => id === target.id);
  return { parentId, index: at + (place === 'after' ? 2 : 1) };
}
