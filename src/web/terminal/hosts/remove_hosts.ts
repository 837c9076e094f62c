import type { ServiceResult } from '../../../types/service_result';
import { failedResult } from '../../failure';
import type { HostTreeNode } from '../../widgets/host_tree';
import type { OperationResult } from '../../widgets/OperationResultDialog.vue';
import { treeNodes } from '../../widgets/tree_walk';
import { forgetLastSftpDirectory } from '../files/last_directory';

/** A group goes with everything in it. */
export async function removeNode({ id, isLeaf }: HostTreeNode): Promise<ServiceResult<unknown>> {
  if (!isLeaf) return window.termGroup.delete(id);
  const answer = await window.terminal.delete(id);
  if (answer.ok) void forgetLastSftpDirectory(id);
  return answer;
}

/**
 * Deletes the ticked hosts and then the ticked groups, inner ones first, and says what became of each. A
 * group goes only when all of it is ticked: a search may have hidden some of its hosts.
 */
export async function removeChecked(tree: HostTreeNode[], checked: Set<string>): Promise<OperationResult[]> {
  const goes = (node: HostTreeNode): boolean => checked.has(node.key) && (node.children ?? []).every(goes);
  const nodes = treeNodes(tree).filter(goes).reverse();
  const results: OperationResult[] = [];
  for (const node of [...nodes.filter(({ isLeaf }) => isLeaf), ...nodes.filter(({ isLeaf }) => !isLeaf)]) {
    const answer = await removeNode(node).catch(failedResult);
    results.push({ name: node.title, result: answer.ok ? 1 : 0, error: answer.ok ? '' : answer.error });
  }
  return results;
}
