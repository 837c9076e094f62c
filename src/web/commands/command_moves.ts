import type { CommandTreeNode } from '../../types/saved_command';
import { ancestorIdPath, findTreeNodeById } from '../widgets/tree_walk';
import type { DropPlace } from '../widgets/use_row_drag';

/** The group, and the position that counts from 1, of a row that is dropped at another one. */
export function destinationOf(
  tree: CommandTreeNode[],
  dragged: CommandTreeNode,
  target: CommandTreeNode,
  place: DropPlace,
): { parentId: string; index: number } {
  if (place === 'inside') return { parentId: target.id, index: 1 };
  const parentId = ancestorIdPath(tree, target.id).at(-1) ?? '';
  let siblings: CommandTreeNode[] = [];
  findTreeNodeById(tree, target.id, (_node, _index, list) => {
    siblings = list.filter(({ id }) => id !== dragged.id);
  });
  const at = siblings.findIndex(({ id }) => id === target.id);
  return { parentId, index: at + (place === 'after' ? 2 : 1) };
}
