import { answerOf } from '../../../calls';
import { t } from '../../../locales';
import { confirmDialog } from '../../../widgets/confirm_dialog';
import { isTextOpen } from './local_text';

/** Asks to give up what was typed into files that nobody has open, which takes the room for more. */
export async function discardOldDrafts(): Promise<boolean> {
  const drafts = await answerOf(window.localFile.listDrafts());
  const old = drafts?.filter(({ path }) => !isTextOpen(path)) ?? [];
  if (old.length === 0) return false;
  const isConfirmed = await confirmDialog({
    txt: t('localWorkspace.files.editor.discardOldConfirm', {
      paths: old.map(({ path }) => path).join('\n'),
    }),
    okText: t('localWorkspace.files.editor.discardOld'),
    cancelText: t('global.cancel'),
    keyboard: true,
  }).catch(() => false);
  if (isConfirmed) for (const { draftId } of old) await answerOf(window.localFile.discardDraft(draftId));
  return isConfirmed;
}
