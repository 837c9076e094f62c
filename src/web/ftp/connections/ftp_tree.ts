import type { FtpNode } from '../../../types/saved_ftp';
import { searchFor } from '../../widgets/lists/text_search';

/** The saved FTP connections as their list shows them. Groups and connections stand mixed. */
interface NodeBase {
  key: string;
  id: string;
  title: string;
}

interface FtpServerNode extends NodeBase {
  type: 'ftp';
  host: string;
  port: number;
  children?: undefined;
}

interface FtpGroupNode extends NodeBase {
  type: 'group';
  host?: undefined;
  port?: undefined;
  children: FtpTreeNode[];
}

export type FtpTreeNode = FtpServerNode | FtpGroupNode;

const USUAL_PORT = 21;

export function buildFtpTree(nodes: FtpNode[]): FtpTreeNode[] {
  return nodes.map((node) => {
    const { id, name: title } = node;
    return node.type === 'group'
      ? { type: 'group', key: id, id, title, children: buildFtpTree(node.children) }
      : { type: 'ftp', key: id, id, title, host: node.host, port: node.port || USUAL_PORT };
  });
}

/** The connections whose name or host holds the query, and the keys of the groups to unfold, outer before inner. */
export function filterFtpTree(
  nodes: FtpTreeNode[],
  query: string,
  isFound = false,
): { nodes: FtpTreeNode[]; keys: string[] } {
  if (!query.trim()) return { nodes, keys: [] };
  const holds = searchFor(query);
  const found: FtpTreeNode[] = [];
  const keys: string[] = [];
  for (const node of nodes) {
    if (node.children) {
      const below = filterFtpTree(node.children, query, isFound || holds(node.title));
      if (below.nodes.length === 0) continue;
      found.push({ ...node, children: below.nodes });
      keys.push(node.key, ...below.keys);
    } else if (isFound || holds(node.title) || holds(node.host)) found.push(node);
  }
  return { nodes: found, keys };
}
