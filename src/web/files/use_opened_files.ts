import { computed, type Ref, ref } from 'vue';
import { whenReady } from '../focus/awaited';
import { t } from '../locales';
import { useNewestAnswer } from '../use_newest_answer';
import { showErrorToast } from '../widgets/toasts';
import { useRemoteEditor } from './editor/use_remote_editor';
import { isEditableFile, isImageFile } from './file_types';
import { remoteName } from './remote_path';

/** Opens the files of a server: texts in the editor beside the list, and pictures over the window. */
export function useOpenedFiles(
  type: Parameters<typeof useRemoteEditor>[0],
  sessionId: Readonly<Ref<string>>,
  serverName: () => string,
  /** Gives the picture's address, or undefined when it can't be had, which the person has been told. */
  readPicture: (path: string) => Promise<string | undefined>,
  refreshList: () => unknown,
) {
  /** The editor's texts outlive a lost connection. */
  const editor = useRemoteEditor(type, () => sessionId.value, serverName, refreshList);
  const picture = ref('');
  /** The name of the picture that was asked for last. */
  const pictureName = ref('');
  const pictures = useNewestAnswer();

  /** Gives the picture's address once all of it is loaded, which takes a while on a slow line. */
  async function readWhole(path: string): Promise<string | undefined> {
    const address = await readPicture(path);
    if (address === undefined) return undefined;
    const image = new Image();
    image.src = address;
    const isWhole = await image.decode().then(
      () => true,
      () => false,
    );
    if (!isWhole) showErrorToast(t('localWorkspace.files.preview.invalid'));
    return isWhole ? address : undefined;
  }

  async function showPicture(path: string): Promise<void> {
    pictureName.value = remoteName(path);
    const address = await pictures.ask(whenReady(readWhole(path)));
    if (address) picture.value = address;
  }

  async function openFile(path: string): Promise<void> {
    if (isEditableFile(path)) editor.open(path);
    else if (isImageFile(path)) await showPicture(path);
    else showErrorToast(t('global.warningFileMsg'));
  }

  return {
    editor,
    isEditing: computed(() => editor.isOpen),
    picture,
    /** The name of a picture that is on its way. */
    awaitedPicture: computed(() => (pictures.isWaiting.value ? pictureName.value : undefined)),
    giveUpPicture: pictures.forget,
    openFile,
  };
}
