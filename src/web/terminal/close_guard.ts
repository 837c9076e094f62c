import { t } from '../locales';
import { closeParts, type OpenPart } from '../open_parts';
import { confirmDialog } from '../widgets/dialogs/confirm_dialog';
import { transferQuestion } from './transfer_question';

/**
 * Asked before a server, or some tabs of it, go away: true when everything there has closed. File sessions that
 * only reconnect leave unsaved work alone.
 */
export function TransferCloseGuard(
  resourceKey: string,
  tabIds?: string[],
  mode: 'close' | 'reconnect' = 'close',
): Promise<boolean> {
  const error = 'sftpTransfer.closeConnectionError';
  return closeParts(
    { resourceKey, tabIds },
    {
      mayEnd: (parts) => mayCutOff(resourceKey, parts),
      keepsWork: mode === 'reconnect',
      errors: { failed: error, stuck: error, held: 'sftpFiles.closeError' },
    },
  );
}

async function mayCutOff(resourceKey: string, parts: OpenPart[]): Promise<boolean> {
  const termIds = parts.flatMap((part) => part.getTermId?.() || []);
  const txt = termIds.length > 0 && (await transferQuestion(resourceKey, termIds));
  if (!txt) return true;
  const question = {
    title: t('sftpTransfer.closeConnectionTitle'),
    txt,
    okText: t('sftpTransfer.closeConnectionConfirm'),
  };
  return confirmDialog(question).catch((refusal) => {
    if (refusal === false) return false;
    throw refusal;
  });
}
