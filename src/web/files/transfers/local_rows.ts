import type { LocalTransferTaskView } from '../../../types/local_transfer';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { formatByteSize } from '../../widgets/format_byte_size';
import type { TransferActionKey } from './transfer_client';
import {
  type AffectedItem,
  groupOf,
  type RetainedFile,
  type RowSurroundings,
  rowActions,
  type TransferTaskRow,
} from './transfer_rows';

const errorText = (code: string | null | undefined) =>
  code ? codeText('localWorkspace.transfer.errors', code) : null;

/** A copy or a move on this machine, as the shared list draws it. */
export function localRow(
  task: LocalTransferTaskView,
  surroundings: RowSurroundings,
  offers: (action: TransferActionKey) => boolean,
): TransferTaskRow {
  const { state, completedBytes, completedFiles } = task;
  const isDone = state === 'completed';
  const missing = countMissing(task);
  const status = missing > 0 ? 'partial' : state;
  const isMoving = state === 'running' && !task.pendingConflict;
  const speed = formatByteSize(task.bytesPerSecond);
  return {
    taskId: task.taskId,
    attempt: task.attempt,
    createdAt: task.createdAt,
    group: groupOf(status),
    status,
    statusText: missing > 0 ? t('sftpTransfer.doneBut', { count: missing }) : statusText(task),
    operationLabel: t(`word.${task.operation}`),
    sourceSummary: task.sourceSummary,
    targetSummary: task.targetSummary,
    isDirectory: false,
    sizeText: isDone ? formatByteSize(completedBytes) : sizeText(task),
    progress: state === 'running' || state === 'paused' ? progress(task) : null,
    metricText: isDone ? t('localWorkspace.transfer.completedFiles', { count: completedFiles }) : null,
    speedText: isMoving ? t('localWorkspace.transfer.speedValue', { speed }) : null,
    note: state === 'unknown' ? note(task) : null,
    // Each that is missing has a reason of its own.
    error: missing > 0 ? null : errorText(task.errorCode),
    actionError: errorText(surroundings.errorCode),
    busy: surroundings.isLocked || surroundings.pending !== undefined,
    primaryActions: rowActions(
      [
        'resolveConflict',
        'pause',
        'resume',
        'retry',
        'probe',
        'revealTarget',
        ...(isDone ? (['clear'] as const) : []),
      ],
      offers,
      surroundings,
    ),
    menuActions: rowActions(
      ['cancel', 'stopTracking', 'revealSource', ...(isDone ? [] : (['clear'] as const))],
      offers,
      surroundings,
    ),
    affectedItems: affectedItems(task),
    retainedFiles: retainedFiles(task),
  };
}

/** How many files a task has left out that has done all others; 0 for any other task. */
function countMissing({
  state,
  items,
  totalFiles,
  completedFiles,
  partialFiles,
}: LocalTransferTaskView): number {
  if (state !== 'failed' || totalFiles === null || completedFiles === 0 || partialFiles.length > 0) return 0;
  const folders = items.filter(({ status }) => status === 'partial');
  return totalFiles - completedFiles - folders.length;
}

function statusText({ state, tracking, resumeQueued, pendingConflict }: LocalTransferTaskView): string {
  if (state === 'running' && pendingConflict) return t('extra.files.undecided');
  if (resumeQueued) return t('localWorkspace.transfer.resumeQueued');
  return tracking ? t(`state.${state}`) : t('localWorkspace.transfer.trackingStopped');
}

function sizeText({ completedBytes, totalBytes }: LocalTransferTaskView): string {
  const completed = formatByteSize(completedBytes);
  const total =
    totalBytes === null ? t('localWorkspace.transfer.pendingCalculation') : formatByteSize(totalBytes);
  return t('localWorkspace.transfer.byteCount', { completed, total });
}

function progress(task: LocalTransferTaskView): number {
  const [done, total] =
    task.totalBytes === null
      ? [task.completedFiles, task.totalFiles]
      : [task.completedBytes, task.totalBytes];
  return total ? Math.min(100, Math.round((done / total) * 100)) : 0;
}

const note = ({ tracking }: LocalTransferTaskView) =>
  t(`localWorkspace.transfer.${tracking ? 'unknownHint' : 'stoppedHint'}`);

function affectedItems({ items }: LocalTransferTaskView): AffectedItem[] {
  return items
    .filter(({ status }) => status !== 'completed')
    .map(({ itemId, status, sourcePath, targetPath, errorCode }) => ({
      itemId,
      status,
      statusText: t(`state.${status}`),
      sourcePath,
      targetPath,
      error: errorText(errorCode),
    }));
}

/**
 * Each path once; one that the current attempt has left too counts as its own. What a running one is writing
 * is not left behind yet, and would come and go with every file.
 */
function retainedFiles({ state, previousAttempts, partialFiles }: LocalTransferTaskView): RetainedFile[] {
  const files = new Map<string, boolean>();
  for (const attempt of previousAttempts) for (const path of attempt.partialFiles) files.set(path, true);
  if (state !== 'running') for (const path of partialFiles) files.set(path, false);
  return [...files].map(([path, previous]) => ({ path, previous }));
}
