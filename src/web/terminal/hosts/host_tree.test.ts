/*
 * Checks how saved hosts and groups become one tree and what a search leaves of it. All cases
 * share one fixture: group 1 holds host 10 and the inner group 2 with host 11, group 3 is empty,
 * and host 12 stands outside the groups. Since the cases read the same tree, a search must not
 * change it, which the last test checks.
 */
import { expect, test } from 'vitest';
import { ancestorIdPath, findTreeNodeByKey } from '../../widgets/lists/tree_walk';
import { buildHostTree, filterHostTree } from './host_tree';

const host = (id: string, name: string, address: string) => ({
  id,
  name,
  host: address,
  port: 22,
  osType: 0,
  iconName: '',
});
const tree = buildHostTree(
  [
    {
      id: '1',
      name: 'web',
      terminals: [host('10', 'front', '10.0.0.1')],
      children: [{ id: '2', name: 'inner', terminals: [host('11', 'Back', '10.0.9.1')], children: [] }],
    },
    { id: '3', name: 'empty', terminals: [], children: [] },
  ],
  [host('12', 'lone', '192.168.1.1')],
);

test('hosts without a group come first, and in a group before its subgroups', () => {
  expect(tree.map((node) => node.key)).toEqual(['terminal-12', 'group-1', 'group-3']);
  expect(tree[1]?.children?.map((node) => [node.key, node.parentId])).toEqual([
    ['terminal-10', '1'],
    ['group-2', '1'],
  ]);
});

test.each([
  ['10.0.9', ['group-1', 'group-2'], ['group-1']],
  ['front', ['group-1'], ['group-1']],
  ['FRONT ', ['group-1'], ['group-1']],
  ['back', ['group-1', 'group-2'], ['group-1']],
  ['frond', [], []],
  ['web', ['group-1', 'group-2'], ['group-1']],
  ['inner', ['group-1', 'group-2'], ['group-1']],
  ['9 ack', ['group-1', 'group-2'], ['group-1']],
  ['back web', ['group-1', 'group-2'], ['group-1']],
  ['lone web', [], []],
  ['empty', [], []],
  ['', [], ['terminal-12', 'group-1', 'group-3']],
])('a search for "%s" unfolds %j', (query, keys, shown) => {
  const found = filterHostTree(tree, query);
  expect(found.keys).toEqual(keys);
  expect(found.filteredTree.map((node) => node.key)).toEqual(shown);
});

test('the tree that a search shows is a copy', () => {
  const copy = filterHostTree(tree, '').filteredTree;
  findTreeNodeByKey(copy, 'terminal-11', (_, index, siblings) => siblings.splice(index, 1));
  expect(ancestorIdPath(copy, '11')).toEqual([]);
  expect(ancestorIdPath(tree, '11')).toEqual(['1', '2']);
  // A node at the top has no ancestors, so it gives the same empty path as the id that is gone
  // from the copy.
  expect(ancestorIdPath(tree, '1')).toEqual([]);
});
