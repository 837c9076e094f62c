/*
 * Turns an upload or a download into what its row shows. The getters read the current task, with
 * the longer rules in the functions below the class. A completed folder transfer can still have
 * left files out; status and statusText then tell of a partial result, and affectedItems lists
 * those files. That list also names the file that made a transfer fail, and the two sources write
 * their paths differently.
 */
import type { TransferTaskDto } from '../../../class/transfer/types';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { formatByteSize } from '../../widgets/format_byte_size';
import type { RemoteTransferAction } from './remote_transfers';
import { type AffectedItem, TransferTaskRow } from './transfer_rows';

/** The row of an upload or a download. */
export class RemoteRow extends TransferTaskRow<TransferTaskDto, RemoteTransferAction> {
  get status() {
    const { state, leftOut } = this.task;
    return state === 'completed' && leftOut ? 'partial' : state;
  }

  get statusText() {
    return statusText(this.task);
  }

  get operationLabel() {
    return t(`word.${this.task.direction}`);
  }

  get sourceSummary() {
    return this.task.sourcePath;
  }

  get targetSummary() {
    return this.task.targetPath;
  }

  get isDirectory() {
    return this.task.isDirectory === true;
  }

  get sizeText() {
    return sizeText(this.task);
  }

  private get isMoving() {
    const { state, phase } = this.task;
    // A running task may be in another phase, in which bytes say nothing about how far it is, so
    // progress and speed both depend on this.
    return phase === 'transferring' && (state === 'running' || state === 'paused');
  }

  get progress() {
    const { totalBytes, completedBytes } = this.task;
    // A total of null or 0 gives null, which also avoids dividing by zero. Otherwise 50 of 200
    // bytes give 25, and the result isn't rounded.
    return this.isMoving && totalBytes ? Math.min(100, (completedBytes / totalBytes) * 100) : null;
  }

  get metricText() {
    return null;
  }

  get speedText() {
    const { state, bytesPerSecond } = this.task;
    const speed = formatByteSize(bytesPerSecond);
    return this.isMoving && state === 'running' ? t('localWorkspace.transfer.speedValue', { speed }) : null;
  }

  get note() {
    return note(this.task);
  }

  get error() {
    const { state, errorCode } = this.task;
    // In the 'unknown' state the note explains the situation, so the error code isn't shown beside
    // it.
    return errorCode && state !== 'unknown' ? codeText('sftpTransfer.errors', errorCode) : null;
  }

  get actionError() {
    const { errorCode } = this.surroundings;
    return errorCode ? codeText('sftpTransfer.errors', errorCode) : null;
  }

  get primaryActions() {
    // Must stay the opposite of the condition in menuActions, so that clearing is asked for in
    // just one of the two places.
    const clear = this.task.state === 'completed' ? (['clear'] as const) : [];
    return this.actions('pause', 'resume', 'retry', 'revealTarget', ...clear);
  }

  get menuActions() {
    const clear = this.task.state === 'completed' ? [] : (['clear'] as const);
    return this.actions('cancel', 'stopTracking', 'revealSource', ...clear);
  }

  get affectedItems() {
    return [...failedFile(this.task), ...leftOut(this.task)];
  }

  get retainedFiles() {
    return [];
  }
}

function statusText({ state, phase, tracking, leftOut, isWaiting }: TransferTaskDto): string {
  // Waiting is checked before the phase, since a waiting task is still 'running' and its phase
  // would suggest that it moves.
  if (state === 'running' && isWaiting) return t('sftpTransfer.waiting');
  if (state === 'running') return t(`state.${phase}`);
  if (state === 'completed' && leftOut) return t('sftpTransfer.doneBut', { count: leftOut.count });
  return tracking ? t(`state.${state}`) : t('localWorkspace.transfer.trackingStopped');
}

function sizeText({ state, completedBytes, totalBytes }: TransferTaskDto): string {
  const total =
    totalBytes === null ? t('localWorkspace.transfer.pendingCalculation') : formatByteSize(totalBytes);
  // A completed task shows one size, the total; any other shows how much of the total is done.
  if (state === 'completed') return total;
  return t('localWorkspace.transfer.byteCount', { completed: formatByteSize(completedBytes), total });
}

function note({ state, tracking, isWaiting }: TransferTaskDto): string | null {
  if (state === 'running' && isWaiting) return t('sftpTransfer.waitingNote');
  if (state !== 'unknown') return null;
  return t(`sftpTransfer.${tracking ? 'unknownNote' : 'stoppedTrackingNote'}`);
}

/** The files of a folder that stayed behind. */
function leftOut(task: TransferTaskDto): AffectedItem[] {
  const { state, sourcePath, targetPath, leftOut } = task;
  // The names in leftOut.files are relative to the transferred folder, so they are joined below
  // both paths: "a/b.txt" under "/srv/docs" gives "/srv/docs/a/b.txt".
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

/** The file for which the transfer failed, which may be one in a folder. */
function failedFile(task: TransferTaskDto): AffectedItem[] {
  const { taskId, state, sourcePath, targetPath, failedFile: file, errorCode } = task;
  // Both are needed: a failure without a named file is told by the row's error alone.
  if (file === undefined || errorCode === null) return [];
  // Here the file's path starts beside the transferred item, not inside it. With filename "docs",
  // the path "/srv/docs" is cut to "/srv/", and the file "docs/b.txt" makes it "/srv/docs/b.txt".
  // The cut goes by length, so the path has to end in filename.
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
