import type { ServiceResult } from '../../../types/service_result';
import { forgetLastSftpDirectory } from '../files/last_directory';
import type { HostTreeNode } from './host_tree';

/** Deletes a host, or a group with everything in it. */
export async function removeNode({ id, isLeaf }: HostTreeNode): Promise<ServiceResult<unknown>> {
  if (!isLeaf) return window.termGroup.delete(id);
  const answer = await window.terminal.delete(id);
  if (answer.ok) void forgetLastSftpDirectory(id);
  return answer;
}
