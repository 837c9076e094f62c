import { getTableColumns } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { HostGroupNode, HostTree } from '../../types/saved_host';
import { rawRows } from '../database/rows';
import { toGroup } from './groups';
import { inOrder } from './order';

const { pass, privateKey, passphrase, ...LISTED } = getTableColumns(Terminal);

/** Everything that the server list shows, each level in its order. */
export function listHosts(): HostTree {
  const database = requireHandle('dataSource');
  const rows = database
    .select()
    .from(TermGroup)
    .orderBy(...inOrder(TermGroup))
    .all();
  const groups = new Map(rows.map((row) => [row.id, toGroup(row)]));
  const nodes = new Map<string, HostGroupNode>();
  for (const [id, group] of groups) nodes.set(id, { ...group, parent: null, children: [], terminals: [] });

  const tree: HostTree = { groups: [], ungroupedTerminals: [] };
  for (const { id, parentId } of rows) {
    const node = nodes.get(id) as HostGroupNode;
    node.parent = groups.get(parentId ?? '') ?? null;
    const siblings = parentId === null ? tree.groups : nodes.get(parentId)?.children;
    siblings?.push(node);
  }
  const hosts = database
    .select(LISTED)
    .from(Terminal)
    .orderBy(...inOrder(Terminal))
    .all();
  for (const { groupId, ...host } of hosts) {
    const list = groupId === null ? tree.ungroupedTerminals : nodes.get(groupId)?.terminals;
    list?.push({ ...host, group: groups.get(groupId ?? '') ?? null });
  }
  return tree;
}

export const listHostRows = () => rawRows(requireHandle('dataSource'), Terminal);
export const listGroupRows = () => rawRows(requireHandle('dataSource'), TermGroup);
