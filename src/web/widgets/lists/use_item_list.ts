import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, watch } from 'vue';
import { isEditableTarget, isImeComposing } from '../key_events';
import { useItemSelection } from './use_item_selection';
import { keyOfElement, type ListedItem, useItemsInSight } from './use_items_in_sight';
import { useMarquee } from './use_marquee';
import { useSlippedItems } from './use_slipped_items';

interface ItemList<Item extends ListedItem> {
  items: Readonly<Ref<readonly Item[]>>;
  /**
   * The keys of the selected items. Without a set, nothing can be selected, and the owner handles clicks and
   * keys.
   */
  selectedKeys: Ref<ReadonlySet<string> | undefined>;
  /** The element that scrolls. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  /** The element around the items, which is as large as all of them together. */
  holder: Readonly<Ref<HTMLElement | null>>;
  /** Pixels from one line of items to the next. */
  lineHeight(): number;
  /** The least width of an item in pixels, where several share a line. */
  itemWidth?(): number;
  isSelectable(item: Item): boolean;
  /** The key of the item whose name is being typed. */
  editedKey(): string | undefined;
  isLoading(): boolean;
  open(item: Item): void;
  /** Opens a menu for an item, or for none on the free ground beside them. */
  menu(item: Item | undefined, at: MouseEvent | Element): void;
}

/** What tables and grids of any length have in common: which items are drawn, and what mouse and keys do. */
export function useItemList<Item extends ListedItem>(list: ItemList<Item>) {
  const { items, selectedKeys, scroller, holder, isSelectable } = list;
  const { activeKey, entryKey, placeOf, lead, stray, isAstray, expectGoing, toggle, select, selectOnly } =
    useItemSelection(list);
  const sight = useItemsInSight({ ...list, kept: () => [entryKey.value, list.editedKey()] });
  const hasSlipped = useSlippedItems(items, scroller);
  const { area, marqueeStyle, begin } = useMarquee({
    scroller,
    holder,
    finish: (drawn) => selectOnly(items.value.filter((_, place) => sight.touches(drawn, place))),
  });

  /**
   * Finds an item's element by comparing keys, since a CSS selector can't express names with invalid UTF-8.
   */
  function elementOf(key: string | undefined): HTMLElement | undefined {
    const drawn = scroller.value?.querySelectorAll<HTMLElement>('[data-row-key]') ?? [];
    return [...drawn].find((element) => element.dataset.rowKey === key);
  }

  /** Scrolls to an item, from which the keys go on when the list gets them. */
  async function showItem(key: string): Promise<void> {
    lead(key);
    await nextTick();
    elementOf(key)?.scrollIntoView({ block: 'nearest' });
  }

  /** Moves the keyboard focus to an item and scrolls to it. */
  async function focusItem(key: string): Promise<void> {
    await showItem(key);
    elementOf(key)?.focus({ preventScroll: true });
  }

  /** Moves the keyboard focus to the list without scrolling: to the item that the person has come to last. */
  async function focus(): Promise<void> {
    await nextTick();
    const element = list.isLoading() ? scroller.value : (elementOf(entryKey.value) ?? scroller.value);
    element?.focus({ preventScroll: true });
  }

  // When the item with the keyboard focus goes, the focus stays in the list.
  watch([items, list.isLoading], () => {
    const { activeElement } = document;
    if (!selectedKeys.value || !scroller.value?.contains(activeElement)) return;
    const key = keyOfElement(activeElement);
    if (activeElement === scroller.value || (key !== undefined && placeOf(key) < 0)) void focus();
  });
  watch(
    () => items.value[0]?.key,
    () => selectedKeys.value && sight.showFirst(),
  );

  /** Does what a key stands for. False when it means nothing here. */
  function act({ key, shiftKey }: KeyboardEvent, from: number): boolean {
    const item = items.value[from];
    const step = stepOf(key, sight.linesInSight.value * sight.perLine.value);
    const to = Math.min(Math.max(from + step, 0), items.value.length - 1);
    const next = step ? items.value[to] : undefined;
    if (next && next !== item && isSelectable(next)) {
      if (shiftKey) select(next, { shiftKey }, item);
      void focusItem(next.key);
    } else if (item && (key === 'Enter' || key === ' ')) {
      if (isAstray()) return true;
      if (key === 'Enter') list.open(item);
      else toggle(item.key);
    } else return false;
    return true;
  }

  function onKeydown(event: KeyboardEvent): void {
    const { key, target } = event;
    if (event.defaultPrevented || isControl(target) || event.altKey || event.ctrlKey || event.metaKey) return;
    // Enter and Space count only once while they are held down.
    const isEcho = (key === 'Enter' || key === ' ') && (event.repeat || isImeComposing(event));
    if (!isEcho && !act(event, placeOf(keyOfElement(target) ?? activeKey.value))) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function itemAt(target: EventTarget | null): Item | undefined {
    const item = items.value[placeOf(keyOfElement(target))];
    return item && isSelectable(item) ? item : undefined;
  }

  /** Whether this is the free ground beside the items, and not the head of a table. */
  function isGround(target: EventTarget | null): boolean {
    return target === scroller.value || target === holder.value;
  }

  function onPress(event: PointerEvent): void {
    const { target } = event;
    const isDraggable = target instanceof Element && target.closest('[draggable="true"]') !== null;
    if (!isControl(target) && !isDraggable && (itemAt(target) || isGround(target))) begin(event);
  }

  /**
   * Whether a press was meant for another item that has just moved away. Nothing is selected then, and keys
   * that follow at once don't count either.
   */
  function isMissed(event: MouseEvent): boolean {
    if (!hasSlipped(event.target)) return false;
    selectOnly([]);
    stray();
    return true;
  }

  function onClick(event: MouseEvent): void {
    if (isControl(event.target) || isMissed(event)) return;
    const item = itemAt(event.target);
    if (item) select(item, event);
    else if (isGround(event.target) && !event.ctrlKey && !event.metaKey) selectOnly([]);
  }

  function onDoubleClick(event: MouseEvent): void {
    const { target } = event;
    const item = isControl(target) || isMissed(event) ? undefined : itemAt(target);
    if (item) list.open(item);
  }

  function onMenu(event: MouseEvent): void {
    const { target } = event;
    if (isEditableTarget(target) || !(target instanceof Element)) return;
    if (event.button === 2 && isMissed(event)) return;
    event.preventDefault();
    // When a key opens the menu, it stands at the item and not at the pointer.
    const at = event.button === 2 ? event : target;
    const item = itemAt(target);
    if (item && (event.ctrlKey || event.metaKey)) select(item, event);
    else if (item) {
      lead(item.key);
      if (!selectedKeys.value?.has(item.key)) select(item);
      list.menu(item, at);
    } else if (isGround(target)) {
      selectOnly([]);
      list.menu(undefined, at);
    }
  }

  function answer<Name extends keyof HTMLElementEventMap>(
    name: Name,
    handler: (event: HTMLElementEventMap[Name]) => void,
  ): void {
    useEventListener(scroller, name, (event) => {
      if (selectedKeys.value) handler(event);
    });
  }
  answer('keydown', onKeydown);
  answer('pointerdown', onPress);
  answer('click', onClick);
  answer('dblclick', onDoubleClick);
  answer('contextmenu', onMenu);

  return {
    ...sight,
    marqueeStyle,
    isSelected(item: Item, place: number): boolean {
      if (area.value) return isSelectable(item) && sight.touches(area.value, place);
      return Boolean(selectedKeys.value?.has(item.key));
    },
    /** The tab index of an item's element. The Tab key reaches only one of them. */
    tabIndexOf(item: Item): 0 | -1 | undefined {
      if (!selectedKeys.value || !isSelectable(item)) return undefined;
      return item.key === entryKey.value ? 0 : -1;
    },
    focus,
    showItem,
    focusItem,
    expectGoing,
    selectAll: () => selectOnly(items.value),
    /**
     * Before a key or a button acts on the selection: selects the item that the person has come to, unless
     * several items are selected. A button has the focus itself when it is pressed.
     */
    selectFocused(): void {
      const { size = 0 } = selectedKeys.value ?? {};
      if (size > 1 || isAstray()) return;
      const item = size === 0 ? itemAt(document.activeElement) : items.value[placeOf(activeKey.value)];
      if (item && isSelectable(item) && !selectedKeys.value?.has(item.key)) select(item);
    },
  };
}

/** How many items further a key moves the focus. */
function stepOf(key: string, page: number): number {
  const steps = new Map([
    ['ArrowDown', 1],
    ['ArrowRight', 1],
    ['PageDown', page],
    ['End', Number.POSITIVE_INFINITY],
    ['ArrowUp', -1],
    ['ArrowLeft', -1],
    ['PageUp', -page],
    ['Home', Number.NEGATIVE_INFINITY],
  ]);
  return steps.get(key) ?? 0;
}

/** Whether the element handles clicks and keys itself. */
function isControl(target: EventTarget | null): boolean {
  return (
    isEditableTarget(target) ||
    (target instanceof Element && target.closest('button, a, [role="button"]') !== null)
  );
}
