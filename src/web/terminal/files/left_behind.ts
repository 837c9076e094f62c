/** Tells the person which files stay behind while the rest of a transfer goes on. */
import { onScopeDispose } from 'vue';
import type { LeftOutFile, TransferEvent } from '../../../class/transfer/types';
import { listNames } from '../../files/transfers/listed_names';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { showErrorToast } from '../../widgets/toasts';

/** Names the files that stay behind, grouped by reason. */
export function showLeftBehind(files: readonly LeftOutFile[]): void {
  const codes = [...new Set(files.map(({ errorCode }) => errorCode))];
  const lines = codes.map((code) => {
    const names = files.filter(({ errorCode }) => errorCode === code).map(({ file }) => file);
    const reason = codeText('sftpTransfer.errors', code);
    return t('sftpTransfer.reasonOf', { name: listNames(names), reason });
  });
  if (lines.length > 0) showErrorToast(lines.join('\n'));
}

/**
 * Tells which files have stayed behind when a transfer over this session ends, for a person who has no list
 * of transfers open.
 */
export function tellLeftBehind(sessionId: () => string): void {
  /** Ids of this session's transfers that were still running at their last event. */
  const running = new Set<string>();

  function hear(event: TransferEvent): void {
    if (event.type !== 'upsert') return;
    const { taskId, termId, state, leftOut } = event.task;
    if (termId && termId === sessionId()) running.add(taskId);
    else if (running.delete(taskId) && state === 'completed' && leftOut) showLeftBehind(leftOut.files);
  }
  onScopeDispose(window.sftp_transfer_callbacks.on(hear));
}
