import { watch } from 'vue';
import { useOpenTexts } from '../../files/editor/use_open_texts';
import { changeUnasked } from '../../focus/awaited';
import { t } from '../../locales';
import { showSuccessToast } from '../../widgets/toasts';
import { type LocalText, openLocalText } from './local_text';

interface Options {
  /** Whether the texts are on screen. */
  isShown(): boolean;
  /** Called when a file is new or has been changed. */
  saved(): void;
}

/** Keeps the open texts of this machine. `LocalEditor` shows them. */
export function useLocalEditor({ isShown, saved }: Options) {
  const editor = useOpenTexts({ openText });
  const { texts, drop, storeDrafts } = editor;

  function openText(path: string): LocalText {
    const text = openLocalText(path, () => {
      const { document } = text;
      // A tab may have been opened for this file before it existed, and shows nothing.
      const isEmpty = (other: LocalText) => other.document.path === document.path && !other.document.session;
      changeUnasked();
      void drop(texts.value.filter(isEmpty));
      showSuccessToast(t('localWorkspace.files.editor.saved'));
      saved();
    });
    void text.read();
    return text;
  }

  watch(isShown, (shown) => shown || void storeDrafts());

  return {
    ...editor,
    /** Opens a file and moves the cursor there. Line and column count from 1. */
    open(path: string, line?: number, column = 1): void {
      const text = editor.open(path);
      if (text && line !== undefined)
        text.document.location = { requestId: crypto.randomUUID(), line, column };
    },
  };
}
