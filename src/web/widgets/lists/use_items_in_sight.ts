import { useElementSize, useEventListener } from '@vueuse/core';
import { computed, type Ref, reactive } from 'vue';
import { useKeptScroll } from './use_kept_scroll';
import { useSteadyEnd } from './use_steady_end';

/**
 * Pixels that are drawn above and below the visible part, since the browser scrolls on while the next lines
 * are being made.
 */
const AHEAD = 100;

/** A row of a table or a tile of a grid. Its element carries the key as `data-row-key`. */
export interface ListedItem {
  key: string;
}

interface ItemsInSight<Item extends ListedItem> {
  items: Readonly<Ref<readonly Item[]>>;
  /** The element that scrolls. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  /** Pixels from one line of items to the next. */
  lineHeight(): number;
  /** The least width of an item in pixels, where several share a line. */
  itemWidth?(): number;
  /** Keys of items that keep their element even when they aren't visible. */
  kept(): (string | undefined)[];
}

export function keyOfElement(target: EventTarget | null): string | undefined {
  return target instanceof Element
    ? target.closest<HTMLElement>('[data-row-key]')?.dataset.rowKey
    : undefined;
}

/** The keys in order, divided into sections. Each fixed key begins a new one. */
function sectionsOf(keys: Iterable<string>, isFixed: (key: string) => boolean): string[][] {
  const sections: string[][] = [[]];
  for (const key of keys) {
    if (isFixed(key)) sections.push([]);
    sections.at(-1)?.push(key);
  }
  return sections;
}

/**
 * Finds the items of a list or grid that need an element, given that all have the same size. An item that has
 * the focus or is being dragged keeps its element wherever the list is scrolled, since the browser would
 * otherwise end both.
 */
export function useItemsInSight<Item extends ListedItem>({
  items,
  scroller,
  lineHeight,
  itemWidth,
  kept,
}: ItemsInSight<Item>) {
  const { width, height } = useElementSize(scroller);
  const top = useKeptScroll(scroller, height);
  const spare = useSteadyEnd(scroller);
  const held = reactive<{ focus?: string; drag?: string }>({});

  useEventListener(scroller, 'focusin', ({ target }) => {
    held.focus = keyOfElement(target);
  });
  useEventListener(scroller, 'focusout', ({ target }) => {
    // When the window loses the focus, the element keeps it for later.
    if (target !== document.activeElement) held.focus = undefined;
  });
  useEventListener(scroller, 'dragstart', ({ target }) => {
    held.drag = keyOfElement(target);
  });
  useEventListener(scroller, 'dragend', () => {
    held.drag = undefined;
  });

  const perLine = computed(() => (itemWidth ? Math.max(1, Math.floor(width.value / itemWidth())) : 1));
  const linesInSight = computed(() => Math.max(1, Math.floor(height.value / lineHeight())));
  const linesAhead = computed(() => Math.ceil(AHEAD / lineHeight()));
  const firstLine = computed(() => Math.max(0, Math.floor(top.value / lineHeight()) - linesAhead.value));
  const linesDrawn = computed(() => linesInSight.value + 2 + 2 * linesAhead.value);
  const heldKeys = computed(
    () => new Set([held.focus, held.drag, ...kept()].filter((key) => key !== undefined)),
  );
  const heldPlaces = computed(() =>
    [...heldKeys.value].map((key) => items.value.findIndex((item) => item.key === key)).sort((a, b) => a - b),
  );

  /** The number of the element that draws each item, by the item's key, in the order of the list. */
  let elements = new Map<string, number>();
  let elementsMade = 0;

  /**
   * Gives the elements of items that are no longer visible to new ones, since making elements takes longer
   * than a frame. No element moves past a held one: that might have to move in the document, and would lose
   * its focus or drag.
   */
  function giveElements(items: readonly { item: Item; place: number }[]) {
    const before = elements;
    const keys = new Set(items.map(({ item }) => item.key));
    const isFixed = (key: string) => heldKeys.value.has(key) && keys.has(key) && before.has(key);
    const free = sectionsOf(before.keys(), isFixed).map((section) =>
      section.filter((key) => !keys.has(key) && !heldKeys.value.has(key)).values(),
    );
    elements = new Map(
      sectionsOf(keys, isFixed).flatMap((section, at) =>
        section.map((key) => {
          const element = before.get(key) ?? before.get(free[at]?.next().value ?? '') ?? elementsMade++;
          return [key, element] as const;
        }),
      ),
    );
    return items.map((one) => ({ ...one, element: elements.get(one.item.key) }));
  }

  /** The drawn items in the order of the list, which keys and screen readers follow. */
  const drawn = computed(() => {
    const first = Math.min(items.value.length, firstLine.value * perLine.value);
    const end = Math.min(items.value.length, first + linesDrawn.value * perLine.value);
    const inPlace = (place: number) => items.value.slice(place, place + 1).map((item) => ({ item, place }));
    return giveElements([
      ...heldPlaces.value.filter((place) => place >= 0 && place < first).flatMap(inPlace),
      ...items.value.slice(first, end).map((item, index) => ({ item, place: first + index })),
      ...heldPlaces.value.filter((place) => place >= end).flatMap(inPlace),
    ]);
  });

  /** Whether a rectangle touches the item at this index. */
  function touches({ left, top, right, bottom }: DOMRect, place: number): boolean {
    const [line, column] = [Math.floor(place / perLine.value), place % perLine.value];
    const columnWidth = perLine.value > 1 ? width.value / perLine.value : Number.POSITIVE_INFINITY;
    return (
      line * lineHeight() <= bottom &&
      (line + 1) * lineHeight() >= top &&
      (column === 0 || column * columnWidth <= right) &&
      (column + 1) * columnWidth >= left
    );
  }

  return {
    drawn,
    /** Scrolls to the top, also for a list that is hidden now. */
    showFirst(): void {
      top.value = 0;
      scroller.value?.scrollTo(0, 0);
    },
    perLine,
    linesInSight,
    /** The height in pixels of all lines and of the free ground below them. */
    fullHeight: computed(() => Math.ceil(items.value.length / perLine.value) * lineHeight() + spare.value),
    touches,
  };
}
