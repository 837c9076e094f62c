import type { TransferTaskDto } from '../../../class/transfer/types';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { formatByteSize } from '../../widgets/format_byte_size';
import type { RemoteTransferAction } from './remote_transfers';
import {
  type AffectedItem,
  groupOf,
  type RowSurroundings,
  rowActions,
  type TransferTaskRow,
} from './transfer_rows';

/** An upload or a download, as the shared list draws it. */
export function remoteRow(
  task: TransferTaskDto,
  surroundings: RowSurroundings,
  offers: (action: RemoteTransferAction) => boolean,
): TransferTaskRow {
  const { state, totalBytes, completedBytes, errorCode } = task;
  const isDone = state === 'completed';
  const status = isDone && task.leftOut ? 'partial' : state;
  const isMoving = task.phase === 'transferring' && (state === 'running' || state === 'paused');
  return {
    taskId: task.taskId,
    attempt: task.attempt,
    createdAt: task.createdAt,
    group: groupOf(status),
    status,
    get statusText() {
      return statusText(task);
    },
    get operationLabel() {
      return t(`word.${task.direction}`);
    },
    sourceSummary: task.sourcePath,
    targetSummary: task.targetPath,
    isDirectory: task.isDirectory === true,
    get sizeText() {
      return sizeText(task);
    },
    progress: isMoving && totalBytes ? Math.min(100, (completedBytes / totalBytes) * 100) : null,
    metricText: null,
    get speedText() {
      const speed = formatByteSize(task.bytesPerSecond);
      return isMoving && state === 'running' ? t('localWorkspace.transfer.speedValue', { speed }) : null;
    },
    get note() {
      return note(task);
    },
    get error() {
      return errorCode && state !== 'unknown' ? codeText('sftpTransfer.errors', errorCode) : null;
    },
    actionError: surroundings.errorCode ? codeText('sftpTransfer.errors', surroundings.errorCode) : null,
    busy: surroundings.isLocked || surroundings.pending !== undefined,
    primaryActions: rowActions(
      ['pause', 'resume', 'retry', 'revealTarget', ...(isDone ? (['clear'] as const) : [])],
      offers,
      surroundings,
    ),
    menuActions: rowActions(
      ['cancel', 'stopTracking', 'revealSource', ...(isDone ? [] : (['clear'] as const))],
      offers,
      surroundings,
    ),
    get affectedItems() {
      return [...failedFile(task), ...leftOut(task)];
    },
    retainedFiles: [],
  };
}

function statusText({ state, phase, tracking, leftOut }: TransferTaskDto): string {
  if (state === 'running') return t(`state.${phase}`);
  if (state === 'completed' && leftOut) return t('sftpTransfer.doneBut', { count: leftOut.count });
  return tracking ? t(`state.${state}`) : t('localWorkspace.transfer.trackingStopped');
}

function sizeText({ state, completedBytes, totalBytes }: TransferTaskDto): string {
  const total =
    totalBytes === null ? t('localWorkspace.transfer.pendingCalculation') : formatByteSize(totalBytes);
  if (state === 'completed') return total;
  return t('localWorkspace.transfer.byteCount', { completed: formatByteSize(completedBytes), total });
}

function note({ state, tracking }: TransferTaskDto): string | null {
  if (state !== 'unknown') return null;
  return t(`sftpTransfer.${tracking ? 'unknownNote' : 'stoppedTrackingNote'}`);
}

/** What of a folder stayed behind. */
function leftOut(task: TransferTaskDto): AffectedItem[] {
  const { state, sourcePath, targetPath, leftOut } = task;
  if (state !== 'completed' || !leftOut) return [];
  return leftOut.files.map(({ file, errorCode }) => ({
    itemId: file,
    status: 'failed',
    statusText: t('sftpTransfer.leftOut'),
    sourcePath: `${sourcePath}/${file}`,
    targetPath: `${targetPath}/${file}`,
    error: codeText('sftpTransfer.errors', errorCode),
  }));
}

/** Of a folder, the file in it that was the reason. */
function failedFile(task: TransferTaskDto): AffectedItem[] {
  const { taskId, state, sourcePath, targetPath, failedFile: file, errorCode } = task;
  if (file === undefined || errorCode === null) return [];
  const beside = (path: string) => path.slice(0, path.length - task.filename.length) + file;
  return [
    {
      itemId: taskId,
      status: state,
      statusText: statusText(task),
      sourcePath: beside(sourcePath),
      targetPath: beside(targetPath),
      error: codeText('sftpTransfer.errors', errorCode),
    },
  ];
}
