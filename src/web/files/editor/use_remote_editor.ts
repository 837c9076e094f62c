import { computed, reactive, ref, watch } from 'vue';
import type { TextEncoding } from '../../../types/text_encoding';
import { whenReady } from '../../focus/awaited';
import { leftDrafts, lookForDrafts } from './remote_draft';
import { openRemoteText, type RemoteText } from './remote_text';
import { TEXTS_BY_PROTOCOL } from './remote_texts';
import { useOpenTexts } from './use_open_texts';

export type RemoteEditor = ReturnType<typeof useRemoteEditor>;

/** The texts of one server that are being edited; `RemoteEditorTabs` shows them. */
export function useRemoteEditor(
  type: keyof typeof TEXTS_BY_PROTOCOL,
  sessionId: () => string,
  serverName: () => string,
  /** Called when a file on the server is new, or has another size and time. */
  written: () => unknown = () => {},
) {
  const server = TEXTS_BY_PROTOCOL[type];

  function openText(path: string, draftId?: string, encoding?: TextEncoding): RemoteText {
    const text = openRemoteText(path, { texts: server, sessionId, written }, { draftId, encoding });
    void text.load();
    return text;
  }

  const { texts, active, openings, isOpen, open, add, remove, ...tabs } = useOpenTexts({
    openText: (path, encoding) =>
      openText(path, left.value.find((draft) => draft.path === path)?.draftId, encoding),
    // Many servers have a file with the same path, and the one in question may not be on screen.
    nameOf: (path) => `${serverName()}: ${path}`,
    moved: lookForDrafts,
  });

  /** The server that the session leads to. */
  const place = ref('');
  /** Drafts that were never saved before the program ended, until they are opened. */
  const left = computed(() => leftDrafts().filter((draft) => draft.server === place.value));

  async function findLeft(id: string): Promise<void> {
    const found = await server.serverOf(id);
    // This session has ended. The next one looks again.
    if (!found.ok || id !== sessionId()) return;
    place.value = found.data;
    await lookForDrafts();
  }

  watch(sessionId, (id) => {
    if (!id) return;
    void findLeft(id);
    // What was typed stays. All other texts may have changed on the server meanwhile.
    for (const text of texts.value) if (!text.document.dirty) void text.load();
  });

  return reactive({
    texts,
    active,
    openings,
    isOpen,
    left,
    open,
    openLeft(): void {
      for (const { path, draftId } of left.value) add(openText(path, draftId));
    },
    show: tabs.show,
    close: tabs.close,

    /** Saves what was typed as a new file, and shows again what the old one holds. */
    async saveAs(text: RemoteText, newPath: string): Promise<void> {
      const { document } = text;
      const { content, encoding } = document;
      if (!(await whenReady(text.copyTo(newPath)))) return;
      // If more was typed meanwhile, that is in no file yet, and the old text stays as it is.
      if (document.content === content) {
        if (document.conflict === 'gone') void remove([text]);
        else void text.load();
      }
      open(newPath, encoding);
    },
    async giveUpRecovery(text: RemoteText): Promise<void> {
      await whenReady(text.giveUpRecovery());
      const isNothingLeft = text.document.loaded.length === 0 && !text.document.recovery;
      if (isNothingLeft) await remove([text]);
    },

    // The screen's entry in `open_parts.ts` uses these to close the texts.
    ...tabs.closing,
  });
}
