import { until } from '@vueuse/core';
import { computed, onUnmounted, ref, shallowRef } from 'vue';
import type { TextEncoding } from '../../../types/text_encoding';
import { expectChange, isAwaited } from '../../focus/awaited';
import { showErrorToast } from '../../widgets/toasts';
import { askToClose } from './ask_to_close';
import type { OpenText } from './open_text';

interface Options<Text> {
  /** Opens a file and begins to read it, in this encoding if one is known. */
  openText(path: string, encoding?: TextEncoding): Text;
  /** The name of a file in questions and messages. */
  nameOf?(path: string): string;
  /** Called when files were moved, and their texts with them. */
  moved?(): unknown;
}

/** Keeps the texts that are open in tabs. `EditorTabs` shows them. */
export function useOpenTexts<Text extends OpenText>({ openText, nameOf = String, moved }: Options<Text>) {
  const texts = shallowRef<Text[]>([]);
  const active = shallowRef<Text>();
  /** Rises whenever the person wants to type in the active text, even if it was active before. */
  const openings = ref(0);
  /** All texts are about to be closed, and the person has been asked. */
  let isLeaving = false;
  /** Texts that the person has closed while they were being saved. */
  const closedEarly = new Set<Text>();

  const find = (id: string) => texts.value.find(({ document }) => document.id === id);

  function show(text: Text | undefined): void {
    active.value = text;
    openings.value += 1;
  }

  /** The text in which a file is open. Of several with this path, it is the one that came last. */
  const openedFrom = (path: string) =>
    texts.value
      .filter(({ document }) => document.path === path)
      .toSorted((one, other) => one.document.arrival - other.document.arrival)
      .at(-1);

  function add(text: Text): void {
    texts.value = [...texts.value, text];
    show(text);
  }

  /** Shows what a file holds, or the text that is typed into it. */
  function open(path: string, encoding?: TextEncoding): Text | undefined {
    if (isLeaving) return undefined;
    const known = openedFrom(path);
    if (known) {
      show(known);
      void known.catchUp();
    } else add(openText(path, encoding));
    return active.value;
  }

  /** Removes the tabs at once, then closes the texts. */
  function drop(closing: Text[]): Promise<unknown> {
    texts.value = texts.value.filter((text) => !closing.includes(text));
    if (active.value && closing.includes(active.value)) active.value = texts.value.at(-1);
    return Promise.all(closing.map((text) => text.close()));
  }

  /** Deletes the drafts and closes the texts. False when one draft can't be deleted; then all texts stay. */
  async function remove(closing: Text[], beginChange = expectChange()): Promise<boolean> {
    for (const text of closing) if (!(await text.giveUp())) return false;
    beginChange();
    await drop(closing);
    return true;
  }

  /**
   * Shows a text that was to close but isn't saved. A person who types in another text meanwhile, or goes on
   * typing in the same one, stays there.
   */
  function showUnsaved(text: Text, beginChange: () => boolean): void {
    if (beginChange() && isAwaited()) show(text);
    const { path, saveFailure } = text.document;
    if (saveFailure) showErrorToast(`${nameOf(path)}: ${saveFailure}`);
  }

  /** Saves all that can be saved. False when a text couldn't, which the person is then told. */
  async function saveAll(closing: Text[], beginChange: () => boolean): Promise<boolean> {
    for (const text of closing) if (text.document.dirty) await text.save();
    const unsaved = closing.find(({ document }) => document.dirty);
    if (unsaved) showUnsaved(unsaved, beginChange);
    return !unsaved;
  }

  async function prepareClose(closing: Text[], beginChange = expectChange()): Promise<boolean> {
    for (const text of closing) closedEarly.delete(text);
    const asked = closing.map(({ document: { path, dirty, isBusy } }) => {
      return { path: nameOf(path), dirty, busy: isBusy };
    });
    const answer = await askToClose(asked);
    if (!answer || (answer === 'save' && !(await saveAll(closing, beginChange)))) return false;
    for (const { document } of closing) document.isLeaving = true;
    return true;
  }

  async function finishClose(
    closing: Text[],
    committed: boolean,
    beginChange?: () => boolean,
  ): Promise<boolean> {
    const isDone = !committed || (await remove(closing, beginChange));
    for (const { document } of closing) document.isLeaving = false;
    if (!isDone) void storeDrafts();
    return isDone;
  }

  async function close(closing: Text[], beginChange = expectChange()): Promise<void> {
    if (await prepareClose(closing, beginChange)) await finishClose(closing, true, beginChange);
  }

  /** Closes a text when its save has ended. If the save failed, the text stays. */
  async function closeOnceSaved(text: Text): Promise<void> {
    if (closedEarly.has(text)) return;
    closedEarly.add(text);
    const beginChange = expectChange();
    const { document } = text;
    await until(() => document.saving || document.isBusy).toBe(false);
    // The person has been asked about this text since, or it has gone.
    if (!closedEarly.delete(text)) return;
    if (document.saveFailure) showUnsaved(text, beginChange);
    else await close([text], beginChange);
  }

  const storeDrafts = () => Promise.all(texts.value.map((text) => text.storeDraft()));

  const endMoves = window.moved_files_callbacks.on((file) => {
    for (const text of texts.value) text.follow(file);
    moved?.();
  });
  onUnmounted(() => {
    endMoves();
    closedEarly.clear();
    for (const text of texts.value) void text.storeDraft().then(() => text.close());
  });

  return {
    /** The texts in the order of their tabs. */
    texts,
    active,
    openings,
    isOpen: computed(() => texts.value.length > 0),
    open,
    add,
    remove,
    drop,
    storeDrafts,
    /** Shows the text whose tab has this id. */
    show: (id: string) => show(find(id)),
    async close(ids: string[]): Promise<void> {
      const closing = texts.value.filter(({ document }) => ids.includes(document.id));
      const isArriving = ({ document }: Text) => document.saving && document.isBusy;
      const [arriving, others] = [closing.filter(isArriving), closing.filter((text) => !isArriving(text))];
      for (const text of arriving) void closeOnceSaved(text);
      if (others.length > 0) await close(others);
    },

    /** What the screen's entry in `open_parts.ts` needs to close all texts. */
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
