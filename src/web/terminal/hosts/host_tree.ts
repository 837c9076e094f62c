/** The saved hosts as the sidebar's tree shows them. */

import { searchTree } from '../../widgets/lists/text_search';

interface ListedHost {
  id: string;
  name: string;
  host: string;
  port: number;
  osType: number;
  iconName: string;
}

export interface ListedHostGroup {
  id: string;
  name: string;
  terminals: ListedHost[];
  children: ListedHostGroup[];
}

interface NodeBase {
  id: string;
  key: string;
  title: string;
  /** Empty for hosts and groups at the top. */
  parentId: string;
}

/**
 * The literal `isLeaf` tells the two kinds of node apart. The fields declared as undefined let
 * code read `children` or `host` from either kind without a check first.
 */
interface HostNode extends NodeBase {
  isLeaf: true;
  host: string;
  port: number;
  osType: number;
  iconName: string;
  children?: undefined;
}

export interface HostGroupNode extends NodeBase {
  isLeaf?: undefined;
  host?: undefined;
  children: HostTreeNode[];
}

export type HostTreeNode = HostNode | HostGroupNode;

/**
 * Hosts go before groups here and in `groupNode`; `destinationOf` relies on that order when it
 * subtracts the number of hosts from a group's index.
 */
export function buildHostTree(groups: ListedHostGroup[], ungrouped: ListedHost[]): HostTreeNode[] {
  return [...ungrouped.map((host) => hostNode(host, '')), ...groups.map((group) => groupNode(group, ''))];
}

/**
 * Calls itself for the subgroups and hands down its own id as their `parentId`. A group without
 * content gets an empty list of children.
 */
function groupNode(group: ListedHostGroup, parentId: string): HostGroupNode {
  return {
    id: group.id,
    key: `group-${group.id}`,
    title: group.name,
    parentId,
    children: [
      ...group.terminals.map((host) => hostNode(host, group.id)),
      ...group.children.map((child) => groupNode(child, group.id)),
    ],
  };
}

/**
 * The prefix in the key keeps a host and a group with the same id apart: id 1 gives "terminal-1"
 * and "group-1".
 */
function hostNode(host: ListedHost, parentId: string): HostNode {
  return {
    id: host.id,
    key: `terminal-${host.id}`,
    title: host.name,
    parentId,
    isLeaf: true,
    host: host.host,
    port: host.port,
    osType: host.osType,
    iconName: host.iconName || 'server',
  };
}

/** Finds the hosts whose name, address or group holds the query. The groups in the result are copies. */
export function filterHostTree(
  tree: HostTreeNode[],
  query: string,
): { filteredTree: HostTreeNode[]; keys: string[] } {
  // The line break keeps a word from matching across title and address: "lone192" doesn't find the
  // host lone at 192.168.1.1. Groups have no address, so only their title counts.
  const { nodes, keys } = searchTree(
    tree,
    query,
    ({ title, host = '' }) => `${title}\n${host}`,
    ({ key }) => key,
  );
  return { filteredTree: nodes, keys };
}
