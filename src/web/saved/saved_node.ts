import type { ServiceResult } from '../../types/service_result';
import { callEach } from '../calls';
import { t } from '../locales';
import type { OperationResult } from '../widgets/dialogs/OperationResultDialog.vue';
import { treeNodes } from '../widgets/lists/tree_walk';

/** A saved server as its list shows it, or a group of them. */
export interface SavedNode<Node> {
  id: string;
  key: string;
  title: string;
  /** Missing for a group. */
  host?: string;
  port?: number;
  /** Missing for a server. */
  children?: Node[];
}

/** Every server below, at any depth. */
export function serversIn<Node extends SavedNode<Node>>(nodes: Node[]): Node[] {
  return treeNodes(nodes).filter(({ children }) => !children);
}

/** Nobody reads more names than this before an answer. */
const MOST_NAMES = 8;

/** What a deletion takes, for the question that comes before it. */
export function nameRemoved(nodes: { title: string }[]): string {
  const names = nodes.slice(0, MOST_NAMES).map(({ title }) => title);
  const others = nodes.length - names.length;
  return [...names, ...(others > 0 ? [t('extra.files.others', { count: others })] : [])].join('\n');
}

/** The same for a single one of the tree: a group takes its servers along, also those that a search hides. */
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

/** The ticked ones that can go. A group goes only when all of it is ticked: a search may have hidden some. */
export function removableNodes<Node extends SavedNode<Node>>(
  tree: Node[],
  checked: ReadonlySet<string>,
): Node[] {
  const goes = (node: Node): boolean => checked.has(node.key) && (node.children ?? []).every(goes);
  return treeNodes(tree).filter(goes);
}

/** Deletes the ticked servers and then the ticked groups, inner ones first, and says what became of each. */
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
