import { useEventListener, useResizeObserver } from '@vueuse/core';
import { nextTick, type Ref, ref } from 'vue';

/**
 * The most pixels that can be kept free. Lines that come and go below a list need no more, and after making
 * the window larger, people want to see more lines.
 */
const MOST_SPARE = 120;

/**
 * Gives the height in pixels of the free ground that a list needs below its last line. When a list is
 * scrolled to its end and gets a little more room, this keeps the lines from moving under the pointer. It
 * goes as the person scrolls away.
 */
export function useSteadyEnd(scroller: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<number>> {
  const spare = ref(0);
  let seen = { top: 0, height: 0 };

  async function look(): Promise<void> {
    const { value: element } = scroller;
    if (!element) return;
    const { scrollTop: top, clientHeight: height, scrollHeight } = element;
    const below = scrollHeight - top - height;
    const moved = height > seen.height && below <= 1 ? seen.top - top : 0;
    if (moved > 0 && spare.value + moved <= MOST_SPARE) {
      // The browser has moved the lines already, but paints them only after this.
      const { top: before } = seen;
      seen = { top: before, height };
      spare.value += moved;
      await nextTick();
      element.scrollTo(0, before);
    } else {
      seen = { top, height };
      if (spare.value > 0) spare.value = Math.max(0, spare.value - below);
    }
  }

  useResizeObserver(scroller, look);
  useEventListener(scroller, 'scroll', look);
  return spare;
}
