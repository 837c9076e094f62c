import { useEventListener, useResizeObserver } from '@vueuse/core';
import { type Ref, watch } from 'vue';

/** In pixels. Whoever is as near to the end as that still looks at it. */
const NEAR = 24;
/** In pixels, over the first line of what is read from its beginning. */
const GAP = 8;

/** Keeps the end of what is scrolled in sight while it grows, until the person scrolls up. */
export function useStickToBottom(
  scroller: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
) {
  let isPinned = true;
  let lastTop = 0;
  /** A smooth scroll is under way. What grows meanwhile is followed afterwards. */
  let isMoving = false;
  let findText: (() => Element | null | undefined) | undefined;

  useEventListener(
    scroller,
    'scroll',
    () => {
      // It wasn't the person who has scrolled, but this code.
      if (!scroller.value || scroller.value.scrollTop === lastTop) return;
      const { scrollTop } = scroller.value;
      if (isAtEnd()) {
        // Whoever has come back to the end wants to see just that.
        if (!isPinned) findText = undefined;
        isPinned = true;
      }
      // What has grown meanwhile takes the end away without anybody scrolling.
      else if (scrollTop < lastTop) isPinned = false;
      lastTop = scrollTop;
    },
    { passive: true },
  );
  useEventListener(scroller, 'scrollend', () => {
    if (!isMoving) return;
    isMoving = false;
    follow();
  });
  useEventListener(scroller, 'keydown', (event: KeyboardEvent) => {
    if (event.key !== 'End' || event.target !== scroller.value) return;
    // On its way there the browser would come by parts that are longer than guessed, and so end too early.
    event.preventDefault();
    stick();
  });
  useResizeObserver([scroller, content], follow);
  // Another content begins at its end.
  watch(content, stick);

  function isAtEnd(): boolean {
    if (!scroller.value) return false;
    const { scrollTop, scrollHeight, clientHeight } = scroller.value;
    return scrollHeight - scrollTop - clientHeight <= NEAR;
  }

  function follow(): void {
    if (!isPinned || isMoving || !scroller.value) return;
    const text = findText?.();
    if (!text) {
      toEnd();
      return;
    }
    const { scrollTop, scrollHeight, clientHeight } = scroller.value;
    const start = scrollTop + topOf(text) - GAP;
    if (start > scrollHeight - clientHeight) {
      toEnd();
      return;
    }
    scrollTo(start);
    isPinned = false;
    findText = undefined;
  }

  /** In pixels below the upper edge of what is seen. */
  function topOf(part: Element): number {
    return part.getBoundingClientRect().top - (scroller.value?.getBoundingClientRect().top ?? 0);
  }

  function scrollTo(top: number): void {
    if (!scroller.value) return;
    scroller.value.scrollTop = top;
    lastTop = scroller.value.scrollTop;
  }

  function toEnd(): void {
    scrollTo(scroller.value?.scrollHeight ?? 0);
  }

  function stick(): void {
    isPinned = true;
    isMoving = false;
    findText = undefined;
    toEnd();
  }

  return {
    stick,
    /** Until something is revealed, whatever comes moves nothing. */
    release: () => {
      isPinned = false;
    },
    /** Brings the top of a part of the content into sight, and then what comes below it. */
    reveal(part: Element, behavior: ScrollBehavior): void {
      isPinned = true;
      isMoving = behavior === 'smooth' && Math.abs(topOf(part)) >= 1;
      part.scrollIntoView({ behavior });
    },
    /** A text will grow at the end: it is followed until its first line is at the top, and no further. */
    readFrom(find: () => Element | null | undefined): void {
      if (isPinned) findText = find;
    },
  };
}
