import { until } from '@vueuse/core';
import { type Ref, ref } from 'vue';
import { answerOf } from '../../calls';
import type { RemoteClipboard, RemoteFolder } from '../../files/remote/browsed_server';
import { isSameSession } from '../../files/remote/same_session';
import { t } from '../../locales';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';
import { showSuccessToast } from '../../widgets/toasts';

/** The files that were cut last in a pane. They can be pasted into any directory of the same server. */
export function useFtpClipboard(
  sessionId: Readonly<Ref<string>>,
  folder: RemoteFolder,
  move: (paths: string[], directory: string) => Promise<unknown>,
): RemoteClipboard {
  const cutPaths = ref<string[]>([]);
  let cutOn: string | undefined;

  return {
    async cut(paths) {
      cutOn = await answerOf(window.ftpOperator.serverOf(sessionId.value));
      if (cutOn === undefined) return;
      cutPaths.value = paths;
      showSuccessToast(t('global.warningMag'));
    },
    canPaste: () => cutPaths.value.length > 0,
    /**
     * Moves the files that were cut. The connection may lead to another server by now, where the same paths
     * are other files, so the person is asked then.
     */
    async paste() {
      // Somebody who pastes while a folder is loading means that folder.
      await until(() => !folder.isLoading.value || !sessionId.value).toBe(true);
      const { value: id } = sessionId;
      if (!id) return;
      const [directory, paths] = [folder.listed.value.path, cutPaths.value];
      const server = await answerOf(window.ftpOperator.serverOf(id));
      if (server === undefined) return;
      const question = { txt: t('ftp.content.pasteElsewhere'), txt1: paths.join('\n') };
      if (server !== cutOn && !(await askToConfirm(question))) return;
      if (isSameSession(id, sessionId.value)) await move(paths, directory);
    },
  };
}
