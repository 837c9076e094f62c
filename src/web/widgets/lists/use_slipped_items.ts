import { useEventListener } from '@vueuse/core';
import { type Ref, watch } from 'vue';
import { GLANCE } from '../../focus/glance';
import { keyOfElement, type ListedItem } from './use_items_in_sight';

/**
 * Tells whether an item has come under the resting pointer just now, because others came or went above it: whoever
 * presses there still means the one that it has pushed away.
 */
export function useSlippedItems(
  items: Readonly<Ref<readonly ListedItem[]>>,
  scroller: Readonly<Ref<HTMLElement | null>>,
): (target: EventTarget | null) => boolean {
  /** The item that the pointer has come to rest on. */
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
    // In another folder everything is new, and nothing has slipped.
    return holds(items.value, pointed) || (holds(earlier, pointed) && holds(earlier));
  };
}
