import { whenever } from '@vueuse/core';
import type Sortable from 'sortablejs';
import { onScopeDispose, type Ref } from 'vue';

/** Lets the children of a list be dragged into another order, which the owner then gives its data. */
export function useSortable(
  list: Readonly<Ref<HTMLElement | null>>,
  hasSeveral: () => boolean,
  move: (from: number, to: number) => void,
): void {
  let sortable: Sortable | undefined;
  let gone = false;
  /** Had the keys when the entry was pressed, and has them again afterwards: whoever drags writes nothing there. */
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
        // Vue moves the element itself once the data has changed, so it must find it where it was.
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

/** The new order of a list after one of its entries was dragged. */
export function moveEntry<Entry>(list: Entry[], from: number, to: number): void {
  list.splice(to, 0, ...list.splice(from, 1));
}

/**
 * For drawing what the entries stand for, in an order that no move changes: a page that is moved in the document loses
 * its focus, and all that is scrolled in it begins anew.
 */
export function inFixedOrder<Entry>(list: readonly Entry[], keyOf: (entry: Entry) => string): Entry[] {
  return list.toSorted((one, other) => (keyOf(one) < keyOf(other) ? -1 : 1));
}
