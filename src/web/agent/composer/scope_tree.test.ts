/*
 * Runs searchScope on one small tree and flattens the result, so the expected keys cover both the
 * matches and the groups that lead to them.
 */
import { expect, test } from 'vitest';
import { treeNodes } from '../../widgets/lists/tree_walk';
import { type ScopeNode, searchScope } from './scope_tree';

const server = (title: string, detail: string): ScopeNode => ({
  ...{ key: title, title, detail },
  ref: { kind: 'terminal', connectionId: title },
});
const TREE: ScopeNode[] = [
  {
    key: 'servers',
    title: 'Servers',
    children: [
      server('db', 'root@10.0.0.1:22'),
      {
        key: 'shop',
        title: 'Shop',
        children: [server('web', 'root@10.0.0.2:22'), server('mail', 'me@mx:22')],
      },
      { key: 'empty', title: 'Empty shop', children: [] },
    ],
  },
];

// For "mail shop", the title of the group Shop already has "shop", so only "mail" is still looked
// for inside it, and "web" drops out.
test.each([
  ['', ['servers', 'db', 'shop', 'web', 'mail']],
  [' WEB ', ['servers', 'shop', 'web']],
  ['10.0.0', ['servers', 'db', 'shop', 'web']],
  ['shop', ['servers', 'shop', 'web', 'mail']],
  ['mail shop', ['servers', 'shop', 'mail']],
  ['elsewhere', []],
])('a search for "%s" leaves what holds it, and the way there', (query, keys) => {
  expect(treeNodes(searchScope(TREE, query)).map(({ key }) => key)).toEqual(keys);
});
