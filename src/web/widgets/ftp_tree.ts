/** The saved FTP connections as their sidebar shows them. */

export interface FtpTreeNode {
  type: 'group' | 'ftp';
  id: string;
  name: string;
  children?: FtpTreeNode[];
}

type WithAnyId = Omit<FtpTreeNode, 'id' | 'children'> & { id: string | number; children?: WithAnyId[] };

export function stringifyTreeIds(nodes: WithAnyId[]): FtpTreeNode[] {
  return nodes.map(({ children, ...node }) => ({
    ...node,
    id: String(node.id),
    ...(children && { children: stringifyTreeIds(children) }),
  }));
}

/** The connections whose name holds the query, and the ids of the groups to unfold, outer before inner. */
export function filterFtpTree(
  nodes: FtpTreeNode[],
  query: string,
): { filtered: FtpTreeNode[]; expandedIds: string[] } {
  if (!query.trim()) return { filtered: nodes, expandedIds: [] };
  const filtered: FtpTreeNode[] = [];
  const expandedIds: string[] = [];
  for (const node of nodes) {
    const below = filterFtpTree(node.children ?? [], query);
    if (below.filtered.length > 0) {
      filtered.push({ ...node, children: below.filtered });
      expandedIds.push(node.id, ...below.expandedIds);
    } else if (node.type === 'ftp' && node.name.includes(query)) {
      filtered.push({ ...node });
    }
  }
  return { filtered, expandedIds };
}
