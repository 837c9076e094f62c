import { until } from '@vueuse/core';
import { computed, onUnmounted, ref, shallowRef } from 'vue';
import type { TextEncoding } from '../../../types/text_encoding';
import { expectChange } from '../../focus/awaited';
import { showErrorToast } from '../../widgets/toasts';
import { askToClose } from './ask_to_close';
import type { OpenText } from './open_text';

interface Options<Text> {
  /** Begins to read it, in this encoding where that is known. */
  openText(path: string, encoding?: TextEncoding): Text;
  /** What a question calls it. */
  nameOf?(path: string): string;
  /** Files have gone elsewhere, and their texts with them. */
  moved?(): unknown;
}

/** Texts in tabs; `EditorTabs` shows them. */
export function useOpenTexts<Text extends OpenText>({ openText, nameOf = String, moved }: Options<Text>) {
  const texts = shallowRef<Text[]>([]);
  const active = shallowRef<Text>();
  /** Rises whenever somebody wants to write in the active one, also when it was that before. */
  const openings = ref(0);
  /** All of them are about to be closed, and the person has been asked. */
  let isLeaving = false;
  /** The person has closed them while they were being saved. */
  const closedEarly = new Set<Text>();

  const find = (id: string) => texts.value.find(({ document }) => document.id === id);

  function show(text: Text | undefined): void {
    active.value = text;
    openings.value += 1;
  }

  /** The text that a file is open in. */
  const openedFrom = (path: string) =>
    texts.value
      .filter(({ document }) => document.path === path)
      .toSorted((one, other) => one.document.arrival - other.document.arrival)
      .at(-1);

  function add(text: Text): void {
    texts.value = [...texts.value, text];
    show(text);
  }

  /** Shows a file's text, which is read unless it is open already. */
  function open(path: string, encoding?: TextEncoding): Text | undefined {
    if (isLeaving) return undefined;
    const known = openedFrom(path);
    if (known) show(known);
    else add(openText(path, encoding));
    return active.value;
  }

  /** Their tabs go, whatever becomes of them. */
  function drop(closing: Text[]): Promise<unknown> {
    texts.value = texts.value.filter((text) => !closing.includes(text));
    if (active.value && closing.includes(active.value)) active.value = texts.value.at(-1);
    return Promise.all(closing.map((text) => text.close()));
  }

  /** False when one of them can't be given up; then all stay. */
  async function remove(closing: Text[], beginChange = expectChange()): Promise<boolean> {
    for (const text of closing) if (!(await text.giveUp())) return false;
    beginChange();
    await drop(closing);
    return true;
  }

  /** Of one that was to close. Whoever writes in another one meanwhile goes on there. */
  function showUnsaved(text: Text, beginChange: () => boolean): void {
    if (beginChange()) show(text);
    const { path, saveFailure } = text.document;
    if (saveFailure) showErrorToast(`${nameOf(path)}: ${saveFailure}`);
  }

  /** False when one of them couldn't be saved, which the person is then told. */
  async function saveAll(closing: Text[], beginChange: () => boolean): Promise<boolean> {
    for (const text of closing) {
      if (text.document.dirty) await text.save();
      if (!text.document.dirty) continue;
      showUnsaved(text, beginChange);
      return false;
    }
    return true;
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

  /** One that can't be saved stays. */
  async function closeOnceSaved(text: Text): Promise<void> {
    if (closedEarly.has(text)) return;
    closedEarly.add(text);
    const beginChange = expectChange();
    const { document } = text;
    await until(() => document.saving || document.isBusy).toBe(false);
    // The person has been asked about it since, or it has gone.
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
    /** In the order of their tabs. */
    texts,
    active,
    openings,
    isOpen: computed(() => texts.value.length > 0),
    open,
    add,
    remove,
    drop,
    storeDrafts,
    /** From its tab, by its id. */
    show: (id: string) => show(find(id)),
    async close(ids: string[]): Promise<void> {
      const closing = texts.value.filter(({ document }) => ids.includes(document.id));
      const isArriving = ({ document }: Text) => document.saving && document.isBusy;
      const [arriving, others] = [closing.filter(isArriving), closing.filter((text) => !isArriving(text))];
      for (const text of arriving) void closeOnceSaved(text);
      if (others.length > 0) await close(others);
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
