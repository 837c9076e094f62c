import { randomUUID } from 'node:crypto';
import type { TransferItem } from './execution';
import type { TransferDirection, TransferSource, TransferTask } from './types';

/**
 * The record of a transfer that hasn't begun yet. Files of one request get the same time, so that they stay
 * in its order in the list.
 */
export function newTask(
  { sourcePath, targetPath, filename, isDirectory }: TransferItem & Pick<TransferTask, 'isDirectory'>,
  direction: TransferDirection,
  { sourceId, label }: TransferSource,
  termId: string,
  now: number,
): TransferTask {
  return {
    sourceId,
    taskId: randomUUID(),
    termId,
    attempt: 1,
    sequence: 1,
    serverName: label,
    direction,
    sourcePath,
    targetPath,
    filename,
    isDirectory,
    state: 'queued',
    phase: 'queued',
    completedBytes: 0,
    totalBytes: null,
    bytesPerSecond: 0,
    createdAt: now,
    startedAt: null,
    updatedAt: now,
    endedAt: null,
    errorCode: null,
    tracking: true,
    previousAttempts: [],
  };
}
