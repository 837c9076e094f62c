import type { FtpNode } from '../../../types/saved_ftp';
import { searchTree } from '../../widgets/lists/text_search';

/** A saved FTP connection or a group in the list, where both stand in one order. */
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

/** The connections whose name, address or group contains the query. */
export const filterFtpTree = (tree: FtpTreeNode[], query: string) =>
  searchTree(
    tree,
    query,
    ({ title, host = '' }) => `${title}\n${host}`,
    ({ key }) => key,
  );
