import { t } from '../../locales';
import { askToConfirm, askToSave } from '../../widgets/dialogs/confirm_dialog';
import { showErrorToast } from '../../widgets/toasts';

interface ClosingText {
  path: string;
  dirty: boolean;
  /** Whether something is being done with the text's file. */
  busy: boolean;
}

/** Asks what to do with unsaved texts. False means that all texts stay open. */
export async function askToClose(texts: ClosingText[]): Promise<'save' | 'discard' | false> {
  if (texts.some(({ busy }) => busy)) {
    showErrorToast(t('localWorkspace.files.editor.waitSaving'));
    return false;
  }
  const unsaved = texts.filter(({ dirty }) => dirty).map(({ path }) => path);
  if (unsaved.length === 0) return 'discard';
  return askToSave({
    title: t('word.unsaved'),
    txt: t('localWorkspace.files.editor.closeConfirm', { paths: unsaved.join('\n') }),
    width: 480,
  });
}

/** Asks before a file's own content replaces what was typed. */
export async function askToReload({ path, dirty }: { path: string; dirty: boolean }): Promise<boolean> {
  if (!dirty) return true;
  return askToConfirm({
    txt: t('localWorkspace.files.editor.reloadConfirm', { path }),
    okText: t('localWorkspace.files.editor.discard'),
    danger: true,
  });
}
