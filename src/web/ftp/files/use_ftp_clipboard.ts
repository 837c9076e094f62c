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
  /** Gives the paths that couldn't be moved. */
  move: (paths: string[], directory: string) => Promise<string[]>,
): RemoteClipboard {
  const cutPaths = ref<string[]>([]);
  let cutOn: string | undefined;

  /** Gives the paths that are still where they were. */
  async function moveHere(paths: string[]): Promise<string[]> {
    const { value: id } = sessionId;
    const directory = folder.listed.value.path;
    const server = await answerOf(window.ftpOperator.serverOf(id));
    if (server === undefined) return paths;
    const question = { txt: t('ftp.content.pasteElsewhere'), txt1: paths.join('\n') };
    if (server !== cutOn && !(await askToConfirm(question))) return paths;
    return isSameSession(id, sessionId.value) ? move(paths, directory) : paths;
  }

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
      const { value: paths } = cutPaths;
      if (!sessionId.value || paths.length === 0) return;
      // The paths are forgotten at once: somebody may paste again meanwhile, or put new files in their place.
      cutPaths.value = [];
      const left = await moveHere(paths);
      if (cutPaths.value.length === 0) cutPaths.value = left;
    },
  };
}
