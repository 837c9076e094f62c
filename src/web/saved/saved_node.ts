import type { ServiceResult } from '../../types/service_result';
import { callEach } from '../calls';
import type { OperationResult } from '../widgets/OperationResultDialog.vue';
import { treeNodes } from '../widgets/tree_walk';

/** A saved server as its list shows it, or a group of them. */
export interface SavedNode<Node> {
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

/**
 * Deletes the ticked servers and then the ticked groups, inner ones first, and says what became of each. A
 * group goes only when all of it is ticked: a search may have hidden some of its servers.
 */
export async function removeChecked<Node extends SavedNode<Node>>(
  tree: Node[],
  checked: ReadonlySet<string>,
  remove: (node: Node) => Promise<ServiceResult<unknown>>,
): Promise<OperationResult[]> {
  const goes = (node: Node): boolean => checked.has(node.key) && (node.children ?? []).every(goes);
  const nodes = treeNodes(tree).filter(goes).reverse();
  const servers = nodes.filter(({ children }) => !children);
  const groups = nodes.filter(({ children }) => children);
  return callEach([...servers, ...groups], ({ title }) => title, remove);
}
