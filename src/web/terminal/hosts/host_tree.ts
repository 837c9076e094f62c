/** The saved hosts as the sidebar's tree shows them. */

import { searchFor } from '../../widgets/lists/text_search';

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
  /** Empty at the top. */
  parentId: string;
}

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
  children: HostTreeNode[];
}

export type HostTreeNode = HostNode | HostGroupNode;

export function buildHostTree(groups: ListedHostGroup[], ungrouped: ListedHost[]): HostTreeNode[] {
  return [...ungrouped.map((host) => hostNode(host, '')), ...groups.map((group) => groupNode(group, ''))];
}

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

/**
 * The hosts whose name, address or group holds the query, with the groups above them and those groups' keys,
 * outermost first. Without a query it is a copy of everything, and no key.
 */
export function filterHostTree(
  tree: HostTreeNode[],
  query: string,
): { filteredTree: HostTreeNode[]; keys: string[] } {
  const keys = new Set<string>();
  const isSearched = query.trim() !== '';
  const holds = searchFor(query);

  function keep(nodes: HostTreeNode[], above: string[], isFound: boolean): HostTreeNode[] {
    return nodes.flatMap((node): HostTreeNode[] => {
      if (node.children) {
        const children = keep(node.children, [...above, node.key], isFound || holds(node.title));
        return children.length > 0 || !isSearched ? [{ ...node, children }] : [];
      }
      if (!isFound && !holds(node.title) && !holds(node.host)) return [];
      if (isSearched) for (const key of above) keys.add(key);
      return [{ ...node }];
    });
  }

  return { filteredTree: keep(tree, [], false), keys: [...keys] };
}
