import type { ServiceResult } from '../../types/service_result';
import { callEach } from '../calls';
import { t } from '../locales';
import type { OperationResult } from '../widgets/dialogs/OperationResultDialog.vue';
import { treeNodes } from '../widgets/lists/tree_walk';

/** A saved server or a group in a list. */
export interface SavedNode<Node> {
  id: string;
  key: string;
  title: string;
  /** The server's address; missing for a group. */
  host?: string;
  port?: number;
  /** What the group contains; missing for a server. */
  children?: Node[];
}

/** All servers in these nodes, at any depth. */
export function serversIn<Node extends SavedNode<Node>>(nodes: Node[]): Node[] {
  return treeNodes(nodes).filter(({ children }) => !children);
}

/** How many names a question lists. Nobody reads more before answering. */
const MOST_NAMES = 8;

/** The names of what will be deleted, for the question before it. */
export function nameRemoved(nodes: { title: string }[]): string {
  const names = nodes.slice(0, MOST_NAMES).map(({ title }) => title);
  const others = nodes.length - names.length;
  return [...names, ...(others > 0 ? [t('extra.files.others', { count: others })] : [])].join('\n');
}

/**
 * The name of what will be deleted, with all servers in it if it is a group, including those that a search
 * hides.
 */
export function nameWithServers<Node extends SavedNode<Node>>(tree: Node[], node: Node): string {
  const { children = [] } = treeNodes(tree).find(({ key }) => key === node.key) ?? node;
  const servers = serversIn(children);
  if (servers.length === 0) return node.title;
  return [
    node.title,
    t('terminal.groupModel.takesServers', { count: servers.length }),
    nameRemoved(servers),
  ].join('\n');
}

/**
 * The ticked rows that can be deleted. A group can only be deleted if everything in it is ticked, since a
 * search may have hidden some of it.
 */
export function removableNodes<Node extends SavedNode<Node>>(
  tree: Node[],
  checked: ReadonlySet<string>,
): Node[] {
  const goes = (node: Node): boolean => checked.has(node.key) && (node.children ?? []).every(goes);
  return treeNodes(tree).filter(goes);
}

/** Deletes the ticked servers and then the ticked groups, inner ones first. Gives the result for each. */
export async function removeChecked<Node extends SavedNode<Node>>(
  tree: Node[],
  checked: ReadonlySet<string>,
  remove: (node: Node) => Promise<ServiceResult<unknown>>,
): Promise<OperationResult[]> {
  const nodes = removableNodes(tree, checked).reverse();
  const servers = nodes.filter(({ children }) => !children);
  const groups = nodes.filter(({ children }) => children);
  return callEach([...servers, ...groups], ({ title }) => title, remove);
}
