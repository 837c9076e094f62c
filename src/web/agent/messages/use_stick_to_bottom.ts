import { useEventListener, useResizeObserver } from '@vueuse/core';
import { type Ref, watch } from 'vue';

/** In pixels. A person who has scrolled this near to the end is taken to look at it. */
const NEAR = 24;
/** In pixels. The space above a text whose beginning is kept in sight. */
const GAP = 8;

/** Keeps the end of a list in sight while it grows, until the person scrolls up. */
export function useStickToBottom(
  scroller: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
) {
  let isPinned = true;
  let lastTop = 0;
  /** A smooth scroll is under way. If the list grows meanwhile, it scrolls to the new end afterwards. */
  let isMoving = false;
  let findText: (() => Element | null | undefined) | undefined;

  useEventListener(
    scroller,
    'scroll',
    () => {
      // At this position, the event comes from this code and not from the person.
      if (!scroller.value || scroller.value.scrollTop === lastTop) return;
      const { scrollTop } = scroller.value;
      if (isAtEnd()) {
        // The person has scrolled back to the end, and so wants to see that instead of the beginning of a
        // text.
        if (!isPinned) findText = undefined;
        isPinned = true;
      }
      // Only scrolling up counts: when the list grows, its end moves away without the person doing anything.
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
    // The browser would stop too early: on the way to the end it passes parts that turn out longer than
    // guessed.
    event.preventDefault();
    stick();
  });
  useResizeObserver([scroller, content], follow);
  // When another list takes this one's place, it starts at its end.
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

  /** The distance in pixels from the upper edge of the visible area to this part. */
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
    /** Stops following the end, until `stick` or `reveal` is called. */
    release: () => {
      isPinned = false;
    },
    /** Scrolls to the top of a part of the list, and then follows what grows below it. */
    reveal(part: Element, behavior: ScrollBehavior): void {
      isPinned = true;
      isMoving = behavior === 'smooth' && Math.abs(topOf(part)) >= 1;
      part.scrollIntoView({ behavior });
    },
    /** Follows a text that grows at the end, but only until its first line has reached the top. */
    readFrom(find: () => Element | null | undefined): void {
      if (isPinned) findText = find;
    },
  };
}
