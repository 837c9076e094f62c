import { whenever } from '@vueuse/core';
import type Sortable from 'sortablejs';
import { onScopeDispose, type Ref } from 'vue';

/** Lets the children of a list be dragged into another order. `move` then has to reorder the data. */
export function useSortable(
  list: Readonly<Ref<HTMLElement | null>>,
  hasSeveral: () => boolean,
  move: (from: number, to: number) => void,
): void {
  let sortable: Sortable | undefined;
  let gone = false;
  /**
   * The element that had the keyboard focus before the drag. It gets it back, since nobody types in what they
   * drag.
   */
  let writing: Element | null = null;

  async function start(): Promise<void> {
    const { default: library } = await import('sortablejs');
    if (gone || !list.value) return;
    sortable = library.create(list.value, {
      animation: 150,
      onChoose() {
        writing = document.activeElement;
      },
      onEnd({ item, from, oldIndex, newIndex }) {
        if (writing instanceof HTMLElement) writing.focus({ preventScroll: true });
        if (oldIndex === undefined || newIndex === undefined || oldIndex === newIndex) return;
        // Vue moves the element once the data has changed, so it has to be where Vue put it.
        item.remove();
        from.insertBefore(item, from.children[oldIndex] ?? null);
        move(oldIndex, newIndex);
      },
    });
  }

  whenever(hasSeveral, start, { immediate: true, once: true });
  onScopeDispose(() => {
    gone = true;
    sortable?.destroy();
  });
}

/** Moves an entry of a list from one index to another. */
export function moveEntry<Entry>(list: Entry[], from: number, to: number): void {
  list.splice(to, 0, ...list.splice(from, 1));
}

/**
 * The entries in an order that doesn't change when they are moved. Use this to draw their pages: a page that
 * is moved in the document loses its focus and scroll positions.
 */
export function inFixedOrder<Entry>(list: readonly Entry[], keyOf: (entry: Entry) => string): Entry[] {
  return list.toSorted((one, other) => (keyOf(one) < keyOf(other) ? -1 : 1));
}
