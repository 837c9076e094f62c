import { computed, shallowRef } from 'vue';
import type { LocalTransferClipboardEntry } from '../../types/local_transfer';
import { codeOf } from '../failure';
import { type FilePair, noteCopy } from '../files/pair/file_pair';
import { t } from '../locales';
import { codeText } from '../locales/code_text';
import { showErrorToast, showSuccessToast } from '../widgets/toasts';

/** The program keeps one for each page, and forgets it after a while. */
const content = shallowRef<LocalTransferClipboardEntry>();

/** What was copied or cut of this machine's files, in whichever pane. */
export const localClipboard = {
  content,
  /** They leave with the next paste. */
  cutPaths: computed(() => new Set(content.value?.operation === 'move' ? content.value.paths : [])),

  /** As the program has it now; false when it can't be asked. */
  async read(): Promise<boolean> {
    const answer = await window.localTransfer.readClipboard();
    if (answer.ok) content.value = answer.data ?? undefined;
    else showErrorToast(codeText('localWorkspace.transfer.errors', codeOf(answer)));
    return answer.ok;
  },

  take: (operation: 'copy' | 'move', paths: string[], pair?: FilePair): Promise<void> =>
    noteCopy('local', operation === 'copy' ? 'copy' : 'cut', pair, async () => {
      const answer = await window.localTransfer.writeClipboard({ operation, paths });
      if (!answer.ok) {
        showErrorToast(codeText('localWorkspace.transfer.errors', codeOf(answer)));
        return undefined;
      }
      content.value = answer.data;
      const text = operation === 'copy' ? 'copyReady' : 'cutReady';
      showSuccessToast(t(`localWorkspace.files.transfer.${text}`, { count: paths.length }));
      return { token: answer.data.token, paths: answer.data.paths };
    }),

  /** What was cut can be pasted once. */
  spend({ operation, token }: LocalTransferClipboardEntry): void {
    if (operation === 'move' && content.value?.token === token) content.value = undefined;
  },
};
