import { t } from '../../locales';

interface TransferCounts {
  running: number;
  /** Transfers that have failed, or ended in doubt. */
  unfinished: number;
  /** Transfers that wait for an answer. */
  undecided?: number;
}

/** The text on the button of a closed list of transfers. */
export function countLabel({ running, unfinished, undecided = 0 }: TransferCounts): string {
  if (undecided > 0) return t('transferTaskPanel.undecided', { count: undecided });
  if (running > 0 && unfinished > 0)
    return t('transferTaskPanel.runningAndUnfinished', { running, unfinished });
  if (running > 0) return t('localWorkspace.transfer.runningTitle', { count: running });
  if (unfinished > 0) return t('sftpTransfer.unfinishedTitle', { count: unfinished });
  return t('transferTaskPanel.title');
}
