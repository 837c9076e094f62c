import { sep } from 'node:path';
import { ITEMS_BYTES, itemBytes, type LeftItem } from '../../native/transfer/messages';
import type { LocalTransferTask } from '../../types/local_transfer';

/**
 * The items that a transfer has not done, so that a new attempt can skip the others. Undefined if it has done
 * nothing, may have stopped halfway, or has left more than its record could hold.
 */
export function leftItems(task: Readonly<LocalTransferTask>): LeftItem[] | undefined {
  const { state, items, completedFiles, partialFiles } = task;
  const isDone = state === 'failed' && completedFiles > 0 && partialFiles.length === 0;
  const isListed = items.reduce((sum, item) => sum + itemBytes(item), 0) <= ITEMS_BYTES;
  if (!isDone || !isListed) return undefined;
  const left = items.filter(({ status }) => status === 'failed');
  const isIn = (folder: LeftItem, { sourcePath }: LeftItem) => sourcePath.startsWith(folder.sourcePath + sep);
  return left
    .filter((item) => !left.some((other) => isIn(other, item)))
    .map(({ sourcePath, targetPath, errorCode }) => ({ sourcePath, targetPath, errorCode }));
}
