import { expect, test } from 'vitest';
import { treeNodes } from '../../widgets/lists/tree_walk';
import { destinationOf } from './host_moves';
import { buildHostTree, type HostTreeNode, type ListedHostGroup } from './host_tree';

const host = (id: string) => ({ id, name: id, host: id, port: 22, osType: 0, iconName: '' });
const group = (id: string, hosts: string[], children: ListedHostGroup[] = []): ListedHostGroup => ({
  id,
  name: id,
  terminals: hosts.map(host),
  children,
});
const tree = buildHostTree(
  [group('A', ['a1', 'a2'], [group('AA', [])]), group('B', [])],
  ['1', '2'].map(host),
);
const node = (id: string) => treeNodes(tree).find((one) => one.id === id) as HostTreeNode;

test.each([
  ['1', 'after', '2', '', 1],
  ['1', 'before', 'a2', 'A', 1],
  ['a1', 'after', 'a2', 'A', 1],
  ['1', 'inside', 'AA', 'AA', 0],
  // Groups come after hosts. Dropped after the last host, a group becomes the first group; dropped before a
  // host, it has no valid position and becomes the last.
  ['B', 'after', '2', '', 0],
  ['B', 'before', '2', '', -1],
  ['AA', 'before', 'B', '', 1],
] as const)('%s dropped %s %s goes to "%s" at %i', (dragged, place, target, groupId, position) => {
  expect(destinationOf(tree, node(dragged), node(target), place)).toEqual({ groupId, position });
});
