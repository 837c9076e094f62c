import type { ServiceResult } from '../../../types/service_result';
import { answerOf } from '../../calls';
import { t } from '../../locales';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';

/** The error code when a draft could not be kept because others take all the room. */
export const DRAFTS_FULL = 'LOCAL_RESOURCE_LIMIT';

interface OldDraft {
  draftId: string;
  path: string;
}

/** Asks to delete drafts of files that nobody has open, which makes room for new ones. */
export async function discardOldDrafts(
  old: OldDraft[],
  discard: (draftId: string) => Promise<ServiceResult<unknown>>,
): Promise<boolean> {
  if (old.length === 0) return false;
  const isConfirmed = await askToConfirm({
    txt: t('localWorkspace.files.editor.discardOldConfirm', {
      paths: old.map(({ path }) => path).join('\n'),
    }),
    okText: t('localWorkspace.files.editor.discardOld'),
    danger: true,
  });
  if (isConfirmed) for (const { draftId } of old) await answerOf(discard(draftId));
  return isConfirmed;
}
