import { useEventListener } from '@vueuse/core';
import { type Ref, ref, watch } from 'vue';

/**
 * Remembers how far a list is scrolled, in pixels, and scrolls it there when it is on screen again: an element that
 * was out of the document begins at its top. It may stay hidden for a while after that, and can't be scrolled before
 * it has a `height`.
 */
export function useKeptScroll(
  scroller: Readonly<Ref<HTMLElement | null>>,
  height: Readonly<Ref<number>>,
): Ref<number> {
  const top = ref(0);
  useEventListener(scroller, 'scroll', () => {
    top.value = scroller.value?.scrollTop ?? 0;
  });
  watch(height, (_, before) => before === 0 && scroller.value?.scrollTo(0, top.value));
  return top;
}
