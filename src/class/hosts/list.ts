import { setImmediate as nextTurn } from 'node:timers/promises';
import { getTableColumns, sql } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { PackedList, piecesOf } from '../../types/packed_list';
import type { HostGroup, HostGroupNode, HostTree, ListedHost } from '../../types/saved_host';
import { madeOnce } from '../database/made_once';
import type { AppDatabase } from '../database/open';
import { rawRows } from '../database/rows';
import { inOrder } from '../ordered_tree/list_positions';
import { toGroup } from './groups';

/**
 * The number of hosts that are read without a break. That takes some 2 ms, for which a typed key may have to
 * wait.
 */
const READ_AT_ONCE = 200;

const { pass, privateKey, passphrase, ...LISTED } = getTableColumns(Terminal);

type PackedHosts = PackedList<ListedHost>;

/**
 * Everything that the server list shows, each level in its order. Thousands of hosts are read in parts;
 * changes made meanwhile are reported separately.
 */
export async function listHosts(): Promise<HostTree<PackedHosts>> {
  const database = requireHandle('dataSource');
  const rows = database
    .select()
    .from(TermGroup)
    .orderBy(...inOrder(TermGroup))
    .all();
  const groups = new Map(rows.map((row) => [row.id, toGroup(row)]));
  /** The host ids of each group. Hosts outside the groups are under null. */
  const members = new Map<string | null, string[]>([null, ...groups.keys()].map((id) => [id, []]));
  const hosts = database
    .select({ id: Terminal.id, groupId: Terminal.groupId })
    .from(Terminal)
    .orderBy(...inOrder(Terminal));
  for (const { id, groupId } of hosts.all()) members.get(groupId)?.push(id);
  const nodes = new Map<string, HostGroupNode<PackedHosts>>();
  for (const [id, group] of groups) {
    const terminals = await packHosts(members.get(id), group);
    nodes.set(id, { ...group, parent: null, children: [], terminals });
  }
  const tree: HostTree<PackedHosts> = {
    groups: [],
    ungroupedTerminals: await packHosts(members.get(null), null),
  };
  for (const { id, parentId } of rows) {
    const node = nodes.get(id) as HostGroupNode<PackedHosts>;
    node.parent = groups.get(parentId ?? '') ?? null;
    const siblings = parentId === null ? tree.groups : nodes.get(parentId)?.children;
    siblings?.push(node);
  }
  return tree;
}

/** The statement is made only once, since with many groups making it takes longer than running it. */
const hostsOfIds = (database: AppDatabase) =>
  madeOnce(database, 'listed hosts', () =>
    database
      .select(LISTED)
      .from(Terminal)
      .where(sql`${Terminal.id} IN (SELECT value FROM json_each(${sql.placeholder('ids')}))`)
      .orderBy(...inOrder(Terminal))
      .prepare(),
  );

async function packHosts(members: string[] = [], group: HostGroup | null): Promise<PackedHosts> {
  const pieces: PackedHosts['pieces'] = [];
  for (let at = 0; at < members.length; at += READ_AT_ONCE) {
    const ids = members.slice(at, at + READ_AT_ONCE);
    const hosts = hostsOfIds(requireHandle('dataSource')).all({ ids: JSON.stringify(ids) });
    pieces.push(...piecesOf(hosts.map(({ groupId, ...host }) => ({ ...host, group }))));
    await nextTurn();
  }
  return new PackedList(pieces);
}

export const listHostRows = () => rawRows(requireHandle('dataSource'), Terminal);
export const listGroupRows = () => rawRows(requireHandle('dataSource'), TermGroup);
