import { useEventListener, useResizeObserver } from '@vueuse/core';
import { type Ref, watch } from 'vue';

/** In pixels. Whoever is as near to the end as that still looks at it. */
const NEAR = 24;

/** Keeps the end of what is scrolled in sight while it grows, until the person scrolls up. */
export function useStickToBottom(
  scroller: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
) {
  let isPinned = true;
  let lastTop = 0;

  useEventListener(
    scroller,
    'scroll',
    () => {
      if (!scroller.value) return;
      const { scrollTop } = scroller.value;
      if (isAtEnd()) isPinned = true;
      // What has grown meanwhile takes the end away without anybody scrolling.
      else if (scrollTop < lastTop) isPinned = false;
      lastTop = scrollTop;
    },
    { passive: true },
  );
  useEventListener(scroller, 'keydown', (event: KeyboardEvent) => {
    if (event.key !== 'End' || event.target !== scroller.value) return;
    // On its way there the browser would come by parts that are longer than guessed, and so end too early.
    event.preventDefault();
    stick();
  });
  useResizeObserver([scroller, content], () => {
    if (isPinned) toEnd();
  });
  // Another content begins at its end.
  watch(content, stick);

  function isAtEnd(): boolean {
    if (!scroller.value) return false;
    const { scrollTop, scrollHeight, clientHeight } = scroller.value;
    return scrollHeight - scrollTop - clientHeight <= NEAR;
  }

  function toEnd(): void {
    if (!scroller.value) return;
    scroller.value.scrollTop = scroller.value.scrollHeight;
    lastTop = scroller.value.scrollTop;
  }

  function stick(): void {
    isPinned = true;
    toEnd();
  }

  return {
    stick,
    /** Until something is revealed, whatever comes moves nothing. */
    release: () => {
      isPinned = false;
    },
    /** Brings the top of a part of the content into sight. */
    reveal(part: Element, behavior: ScrollBehavior): void {
      part.scrollIntoView({ behavior });
      isPinned = isAtEnd();
    },
  };
}
