import { computed, onUnmounted, ref, shallowRef, watch } from 'vue';
import { askToClose } from '../../files/editor/ask_to_close';
import { t } from '../../locales';
import { showSuccessToast } from '../../widgets/toasts';
import { type LocalText, openLocalText } from './local_text';

interface Options {
  /** The person sees the texts. */
  isShown(): boolean;
  /** A file has another content, or is new. */
  saved(): void;
}

/** The texts of this machine that are open in tabs; `LocalEditor` shows them. */
export function useLocalEditor({ isShown, saved }: Options) {
  const texts = shallowRef<LocalText[]>([]);
  const active = shallowRef<LocalText>();
  /** Rises with every `open`, also of a text that is shown already. */
  const openings = ref(0);
  /** All of them are about to be closed, and the person has been asked. */
  let isLeaving = false;

  const find = (path: string) => texts.value.find(({ document }) => document.path === path);

  /** Shows a text, which is read unless it is open already. Line and column count from 1. */
  function open(path: string, line?: number, column = 1): void {
    if (isLeaving) return;
    const known = find(path);
    const text = known ?? openLocalText(path);
    if (line !== undefined) text.document.location = { requestId: crypto.randomUUID(), line, column };
    if (!known) {
      texts.value = [...texts.value, text];
      void text.read();
    }
    active.value = text;
    openings.value += 1;
  }

  async function save(path: string, isNew = false): Promise<void> {
    const text = find(path);
    if (!(await text?.save(isNew))) return;
    // A tab for a file that wasn't there when it was opened.
    texts.value = texts.value.filter(
      (one) => one === text || one.document.path !== text?.document.path || one.document.session,
    );
    showSuccessToast(t('localWorkspace.files.editor.saved'));
    saved();
  }

  const mayClose = (closing: LocalText[]) =>
    askToClose(closing.map(({ document: { path, dirty, isBusy } }) => ({ path, dirty, busy: isBusy })));

  /** A stored text that nobody has decided on stays for the next time; all else was saved or given up. */
  async function remove(closing: LocalText[]): Promise<boolean> {
    for (const text of closing)
      if (!text.document.session?.recovery && !(await text.discardDrafts())) return false;
    texts.value = texts.value.filter((text) => !closing.includes(text));
    if (active.value && closing.includes(active.value)) active.value = texts.value.at(-1);
    await Promise.all(closing.map((text) => text.close()));
    return true;
  }

  async function prepareClose(closing: LocalText[]): Promise<boolean> {
    if (!(await mayClose(closing))) return false;
    for (const { document } of closing) document.isLeaving = true;
    return true;
  }

  async function finishClose(closing: LocalText[], committed: boolean): Promise<boolean> {
    const isDone = !committed || (await remove(closing));
    for (const { document } of closing) document.isLeaving = false;
    if (!isDone) void storeDrafts();
    return isDone;
  }

  const storeDrafts = () => Promise.all(texts.value.map((text) => text.storeDraft()));
  watch(isShown, (shown) => shown || void storeDrafts());
  onUnmounted(() => {
    for (const text of texts.value) void text.storeDraft().then(() => text.close());
  });

  return {
    documents: computed(() => texts.value.map(({ document }) => document)),
    active,
    openings,
    find,
    open,
    save,
    show(path: string): void {
      active.value = find(path);
    },
    async close(paths: string[]): Promise<void> {
      const closing = texts.value.filter(({ document }) => paths.includes(document.path));
      if (await prepareClose(closing)) await finishClose(closing, true);
    },

    /** For the open part that stands for all of them. */
    closing: {
      hasUnsaved: () => texts.value.some(({ document }) => document.dirty || document.isBusy),
      async prepareClose(): Promise<boolean> {
        isLeaving = await prepareClose(texts.value);
        return isLeaving;
      },
      async finishClose(committed: boolean): Promise<boolean> {
        const isDone = await finishClose(texts.value, committed);
        isLeaving = committed;
        return isDone;
      },
    },
  };
}
