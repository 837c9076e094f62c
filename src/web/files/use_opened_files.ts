import { computed, type Ref, ref } from 'vue';
import { whenReady } from '../focus/awaited';
import { t } from '../locales';
import { useNewestAnswer } from '../use_newest_answer';
import { showErrorToast } from '../widgets/toasts';
import { useRemoteEditor } from './editor/use_remote_editor';
import { isEditableFile, isImageFile } from './file_types';
import { remoteName } from './remote_path';

/** What the files of a server open as: texts in the editor beside the list, a picture over the window. */
export function useOpenedFiles(
  type: Parameters<typeof useRemoteEditor>[0],
  sessionId: Readonly<Ref<string>>,
  serverName: () => string,
  /** Gives its address; undefined when it can't be had, which the person has been told. */
  readPicture: (path: string) => Promise<string | undefined>,
  refreshList: () => unknown,
) {
  /** Its texts outlive a lost connection. */
  const editor = useRemoteEditor(type, () => sessionId.value, serverName, refreshList);
  const picture = ref('');
  /** The name of the one that was asked for last. */
  const pictureName = ref('');
  const pictures = useNewestAnswer();

  /** Gives its address once all of it is there, which takes a slow line a while. */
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
