import { computed, type Ref, ref } from 'vue';
import { t } from '../locales';
import { showErrorToast } from '../widgets/toasts';
import { useRemoteEditor } from './editor/use_remote_editor';
import { isEditableFile, isImageFile } from './file_types';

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

  async function showPicture(path: string): Promise<void> {
    const address = await readPicture(path);
    if (address === undefined) return;
    const image = new Image();
    image.src = address;
    const isWhole = await image.decode().then(
      () => true,
      () => false,
    );
    if (isWhole) picture.value = address;
    else showErrorToast(t('localWorkspace.files.preview.invalid'));
  }

  async function openFile(path: string): Promise<void> {
    if (isEditableFile(path)) editor.open(path);
    else if (isImageFile(path)) await showPicture(path);
    else showErrorToast(t('global.warningFileMsg'));
  }

  return { editor, isEditing: computed(() => editor.isOpen), picture, openFile };
}
