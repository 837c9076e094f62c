import { t } from '../../locales';

interface TransferCounts {
  running: number;
  /** Have failed, or ended in doubt. */
  unfinished: number;
  /** Wait for an answer. */
  undecided?: number;
}

/** What the button of a list of transfers says while the list is closed. */
export function countLabel({ running, unfinished, undecided = 0 }: TransferCounts): string {
  if (undecided > 0) return t('transferTaskPanel.undecided', { count: undecided });
  if (running > 0 && unfinished > 0)
    return t('transferTaskPanel.runningAndUnfinished', { running, unfinished });
  if (running > 0) return t('localWorkspace.transfer.runningTitle', { count: running });
  if (unfinished > 0) return t('sftpTransfer.unfinishedTitle', { count: unfinished });
  return t('transferTaskPanel.title');
}
