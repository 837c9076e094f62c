import { computed, shallowRef } from 'vue';
import type { LocalTransferClipboardEntry } from '../../types/local_transfer';
import { codeOf } from '../failure';
import { type FilePair, noteCopy } from '../files/pair/file_pair';
import { t } from '../locales';
import { codeText } from '../locales/code_text';
import { showErrorToast, showSuccessToast } from '../widgets/toasts';

/** The main process keeps this for each page, and drops it after a while. */
const content = shallowRef<LocalTransferClipboardEntry>();

/** Files of this machine that were copied or cut in any pane. */
export const localClipboard = {
  content,
  /** The paths of files that the next paste moves away. */
  cutPaths: computed(() => new Set(content.value?.operation === 'move' ? content.value.paths : [])),

  /** Asks the main process for the clipboard. False when that fails. */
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

  /** Empties the clipboard after a paste, since files that were cut can be pasted only once. */
  spend({ operation, token }: LocalTransferClipboardEntry): void {
    if (operation === 'move' && content.value?.token === token) content.value = undefined;
  },
};
