import { computed, onBeforeUnmount, onDeactivated, type Ref, shallowRef } from 'vue';

/**
 * Pixels that the pointer has to move before a press draws a rectangle, so that a shaky click stays a click.
 */
const LEAST_DISTANCE = 5;
/** How far the list scrolls in each frame, as a part of the pointer's distance from it. */
const SCROLL_PART = 0.3;

interface Marquee {
  /** The element that scrolls. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  /** The element around the items, which is as large as all of them together. */
  holder: Readonly<Ref<HTMLElement | null>>;
  /** Called with the finished rectangle, in pixels from the top left corner of the first item. */
  finish(area: DOMRect): void;
}

/** A rectangle that the mouse draws to select items. The list scrolls along when the pointer leaves it. */
export function useMarquee({ scroller, holder, finish }: Marquee) {
  const area = shallowRef<DOMRect>();
  let start = { x: 0, y: 0 };
  let pointer = { x: 0, y: 0 };
  let frame = 0;
  let press: AbortController | undefined;

  /** The pointer's position among the items, limited to the visible part. */
  function placeOfPointer() {
    const sight = scroller.value?.getBoundingClientRect() ?? new DOMRect();
    const items = holder.value?.getBoundingClientRect() ?? new DOMRect();
    const within = (value: number, from: number, length = 0) =>
      Math.min(Math.max(value, from), from + length);
    return {
      x: within(pointer.x, sight.left, scroller.value?.clientWidth) - items.left,
      y: within(pointer.y, sight.top, scroller.value?.clientHeight) - items.top,
    };
  }

  function begin(event: PointerEvent): void {
    end();
    press = new AbortController();
    const { signal } = press;
    pointer = { x: event.clientX, y: event.clientY };
    start = placeOfPointer();
    window.addEventListener('pointermove', move, { signal });
    window.addEventListener('pointerup', release, { signal });
    window.addEventListener('pointercancel', end, { signal });
    window.addEventListener('blur', end, { signal });
    // Otherwise the browser would begin to drag pictures and links.
    window.addEventListener('dragstart', (drag) => drag.preventDefault(), { signal });
  }

  function move(event: PointerEvent): void {
    pointer = { x: event.clientX, y: event.clientY };
    if (area.value) return;
    const { x, y } = placeOfPointer();
    if (Math.hypot(x - start.x, y - start.y) >= LEAST_DISTANCE) follow();
  }

  /** Runs in each frame, so that the list goes on scrolling while the pointer rests beyond its edge. */
  function follow(): void {
    const { top = 0, bottom = 0 } = scroller.value?.getBoundingClientRect() ?? {};
    const beyond = Math.min(0, pointer.y - top) + Math.max(0, pointer.y - bottom);
    if (beyond) scroller.value?.scrollBy(0, Math.sign(beyond) * Math.ceil(Math.abs(beyond) * SCROLL_PART));
    const { x, y } = placeOfPointer();
    area.value = new DOMRect(
      Math.min(start.x, x),
      Math.min(start.y, y),
      Math.abs(start.x - x),
      Math.abs(start.y - y),
    );
    frame = requestAnimationFrame(follow);
  }

  function release(): void {
    const drawn = area.value;
    end();
    if (!drawn) return;
    swallowClick();
    finish(drawn);
  }

  function end(): void {
    press?.abort();
    cancelAnimationFrame(frame);
    area.value = undefined;
  }

  onDeactivated(end);
  onBeforeUnmount(end);
  return {
    /** The rectangle while it is being drawn. */
    area,
    /** The style for an element of the class `marquee` that stands among the items. */
    marqueeStyle: computed(() => {
      const { x, y, width, height } = area.value ?? {};
      return area.value && { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
    }),
    begin,
  };
}

/** Releasing the mouse after drawing must not count as a click on what lies under it. */
function swallowClick(): void {
  const over = new AbortController();
  window.addEventListener('click', (event) => event.stopPropagation(), {
    capture: true,
    signal: over.signal,
  });
  setTimeout(() => over.abort());
}
