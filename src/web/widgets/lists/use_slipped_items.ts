import { useEventListener } from '@vueuse/core';
import { type Ref, watch } from 'vue';
import { GLANCE } from '../../focus/glance';
import { keyOfElement, type ListedItem } from './use_items_in_sight';

/**
 * Tells whether an item has just moved under the resting pointer, because others came or went above it. A
 * press there is still meant for the item that was there before.
 */
export function useSlippedItems(
  items: Readonly<Ref<readonly ListedItem[]>>,
  scroller: Readonly<Ref<HTMLElement | null>>,
): (target: EventTarget | null) => boolean {
  /** The key of the item on which the pointer rests. */
  let pointed: string | undefined;
  let earlier: readonly ListedItem[] = [];
  let changedAt = Number.NEGATIVE_INFINITY;

  useEventListener(scroller, 'pointermove', ({ target }) => {
    pointed = keyOfElement(target);
  });
  useEventListener(scroller, ['pointerleave', 'scroll'], () => {
    pointed = undefined;
  });
  watch(items, (_, before) => {
    earlier = before;
    changedAt = performance.now();
  });

  return (target) => {
    const key = keyOfElement(target);
    if (pointed === undefined || key === pointed || performance.now() - changedAt >= GLANCE) return false;
    const holds = (list: readonly ListedItem[], one = key) => list.some((item) => item.key === one);
    // In another folder all items are new, and none has moved.
    return holds(items.value, pointed) || (holds(earlier, pointed) && holds(earlier));
  };
}
