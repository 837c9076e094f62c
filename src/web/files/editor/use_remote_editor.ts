import { computed, reactive, ref, watch } from 'vue';
import type { TextEncoding } from '../../../types/text_encoding';
import { whenReady } from '../../focus/awaited';
import { leftDrafts, lookForDrafts } from './remote_draft';
import { openRemoteText, type RemoteText } from './remote_text';
import { REMOTE_TEXTS } from './remote_texts';
import { useOpenTexts } from './use_open_texts';

export type RemoteEditor = ReturnType<typeof useRemoteEditor>;

/** The texts of one server that are being edited; `RemoteEditorTabs` shows them. */
export function useRemoteEditor(
  type: keyof typeof REMOTE_TEXTS,
  sessionId: () => string,
  serverName: () => string,
  /** A file on the server is new, or has another size and time. */
  written: () => unknown = () => {},
) {
  const server = REMOTE_TEXTS[type];

  function openText(path: string, draftId?: string, encoding?: TextEncoding): RemoteText {
    const text = openRemoteText(path, { texts: server, sessionId, written }, { draftId, encoding });
    void text.load();
    return text;
  }

  const { texts, active, openings, isOpen, open, add, remove, ...tabs } = useOpenTexts({
    openText: (path, encoding) =>
      openText(path, left.value.find((draft) => draft.path === path)?.draftId, encoding),
    // Many servers have a file of the same path, and the one that is asked about may not be on screen.
    nameOf: (path) => `${serverName()}: ${path}`,
    moved: lookForDrafts,
  });

  /** The server that the session leads to. */
  const place = ref('');
  /** Texts that were never saved before the program ended, until they are opened. */
  const left = computed(() => leftDrafts().filter((draft) => draft.server === place.value));

  async function findLeft(id: string): Promise<void> {
    const found = await server.serverOf(id);
    // A session that has ended: the next one asks anew.
    if (!found.ok || id !== sessionId()) return;
    place.value = found.data;
    await lookForDrafts();
  }

  watch(sessionId, (id) => {
    if (!id) return;
    void findLeft(id);
    // What was typed stands for itself; everything else may have changed meanwhile.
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

    /** Keeps what was typed in a new file, and shows what the old one holds. */
    async saveAs(text: RemoteText, newPath: string): Promise<void> {
      const { document } = text;
      const { content, encoding } = document;
      if (!(await whenReady(text.copyTo(newPath)))) return;
      // What was typed meanwhile is in no file yet.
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

    // The screen's open part hands these on.
    ...tabs.closing,
  });
}
