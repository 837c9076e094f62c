import { t } from '../locales';
import { askToConfirm } from '../widgets/dialogs/confirm_dialog';

/** Asks before a running transfer is ended. */
export function mayEndTransfer(): Promise<boolean> {
  const question = {
    title: t('dialog.warning'),
    txt: t('downloadUpload.close.txt'),
    okText: t('dialog.break'),
    width: 350,
  };
  return askToConfirm(question);
}
