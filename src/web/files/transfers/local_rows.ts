/*
 * Turns a copy or move on this machine into what its row shows: texts, progress, actions and the
 * files that need attention. The getters compute everything from the current task and leave the
 * longer rules to the plain functions below the class. One count steers several of them: when a
 * failed task lacks only some of its files, status, statusText and error switch together to a
 * partly done result, and the reasons are left to affectedItems.
 */
import type { LocalTransferTaskView } from '../../../types/local_transfer';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { formatByteSize } from '../../widgets/format_byte_size';
import type { TransferActionKey } from './transfer_client';
import { type AffectedItem, type RetainedFile, TransferTaskRow } from './transfer_rows';

const errorText = (code: string | null | undefined) =>
  code ? codeText('localWorkspace.transfer.errors', code) : null;

/** A copy or a move on this machine. */
export class LocalRow extends TransferTaskRow<LocalTransferTaskView, TransferActionKey> {
  get status() {
    // The task itself stays 'failed' in this case; 'partial' is the row's own reading of it, so
    // rules that ask for task.state still see a failure.
    return countMissing(this.task) > 0 ? 'partial' : this.task.state;
  }

  get statusText() {
    const missing = countMissing(this.task);
    return missing > 0 ? t('sftpTransfer.doneBut', { count: missing }) : statusText(this.task);
  }

  get operationLabel() {
    return t(`word.${this.task.operation}`);
  }

  get sourceSummary() {
    return this.task.sourceSummary;
  }

  get targetSummary() {
    return this.task.targetSummary;
  }

  get isDirectory() {
    return false;
  }

  private get isDone() {
    return this.task.state === 'completed';
  }

  get sizeText() {
    return this.isDone ? formatByteSize(this.task.completedBytes) : sizeText(this.task);
  }

  get progress() {
    const { state } = this.task;
    // Null stands for no progress at all, while 0 is a running or paused task whose total is
    // unknown or zero.
    return state === 'running' || state === 'paused' ? progress(this.task) : null;
  }

  get metricText() {
    const { completedFiles: count } = this.task;
    return this.isDone ? t('localWorkspace.transfer.completedFiles', { count }) : null;
  }

  get speedText() {
    const { state, pendingConflict, bytesPerSecond } = this.task;
    if (state !== 'running' || pendingConflict) return null;
    return t('localWorkspace.transfer.speedValue', { speed: formatByteSize(bytesPerSecond) });
  }

  get note() {
    return this.task.state === 'unknown' ? note(this.task) : null;
  }

  get error() {
    // Each missing file has a reason of its own.
    return countMissing(this.task) > 0 ? null : errorText(this.task.errorCode);
  }

  get actionError() {
    return errorText(this.surroundings.errorCode);
  }

  get primaryActions() {
    // Once the task is completed, clearing is a main action. In any other state menuActions asks
    // for it instead, so the two conditions must stay opposites or it would appear twice or not at
    // all.
    const clear = this.isDone ? (['clear'] as const) : [];
    return this.actions('resolveConflict', 'pause', 'resume', 'retry', 'probe', 'revealTarget', ...clear);
  }

  get menuActions() {
    const clear = this.isDone ? [] : (['clear'] as const);
    return this.actions('cancel', 'stopTracking', 'revealSource', ...clear);
  }

  get affectedItems() {
    return affectedItems(this.task);
  }

  get retainedFiles() {
    return retainedFiles(this.task);
  }
}

/** How many files are missing in a task that has done all others; 0 for any other task. */
function countMissing({
  state,
  items,
  totalFiles,
  completedFiles,
  partialFiles,
}: LocalTransferTaskView): number {
  // A task with no known total, no completed file or a half-written file stays plainly failed.
  if (state !== 'failed' || totalFiles === null || completedFiles === 0 || partialFiles.length > 0) return 0;
  const folders = items.filter(({ status }) => status === 'partial');
  // Items with status 'partial' are taken off too: with 10 files in total, 7 completed and 1 such
  // item, 2 are missing. A result of 0 leaves the row showing a plain failure.
  return totalFiles - completedFiles - folders.length;
}

function statusText({ state, tracking, resumeQueued, pendingConflict }: LocalTransferTaskView): string {
  // This comes first because a task that waits for an answer is still 'running' and would
  // otherwise read as if it went on.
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
  // Files stand in for bytes until the byte total is known: 3 of 8 files give 37.5, rounded to 38.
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
 * The files that are left half written, each path once. A path that the current attempt has left counts as
 * its own, not as an earlier one's. The file that a running attempt is writing isn't left behind yet, and
 * would come and go with every file.
 */
function retainedFiles({ state, previousAttempts, partialFiles }: LocalTransferTaskView): RetainedFile[] {
  // Setting a path again keeps its place in the map but replaces its flag, so the current attempt
  // has to come after the earlier ones to win.
  const files = new Map<string, boolean>();
  for (const attempt of previousAttempts) for (const path of attempt.partialFiles) files.set(path, true);
  if (state !== 'running') for (const path of partialFiles) files.set(path, false);
  return [...files].map(([path, previous]) => ({ path, previous }));
}
