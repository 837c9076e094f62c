import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, watch } from 'vue';
import { isEditableTarget, isImeComposing } from '../key_events';
import { useItemSelection } from './use_item_selection';
import { keyOfElement, type ListedItem, useItemsInSight } from './use_items_in_sight';
import { useMarquee } from './use_marquee';
import { useSlippedItems } from './use_slipped_items';

interface ItemList<Item extends ListedItem> {
  items: Readonly<Ref<readonly Item[]>>;
  /** Without a set nothing can be selected, and clicks and keys are the owner's. */
  selectedKeys: Ref<ReadonlySet<string> | undefined>;
  /** The element that scrolls. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  /** The element that the items stand in, as large as all of them together. */
  holder: Readonly<Ref<HTMLElement | null>>;
  /** Pixels from one line to the next. */
  lineHeight(): number;
  /** Pixels that an item needs at least, where several share a line. */
  itemWidth?(): number;
  isSelectable(item: Item): boolean;
  /** The item whose name is being typed. */
  editedKey(): string | undefined;
  /** A right click leaves a selection of several items as it is, whichever item it meets. */
  keepsSelection(): boolean;
  isLoading(): boolean;
  open(item: Item): void;
  /** Asked for an item, or for none on the free ground beside them. */
  menu(item: Item | undefined, at: MouseEvent | Element): void;
}

/** What a table and a grid of any length share: which items are drawn, and what mouse and keys do to them. */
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

  /** A selector can't spell the names that are no UTF-8. */
  function elementOf(key: string | undefined): HTMLElement | undefined {
    const drawn = scroller.value?.querySelectorAll<HTMLElement>('[data-row-key]') ?? [];
    return [...drawn].find((element) => element.dataset.rowKey === key);
  }

  /** Gives the keys to an item and shows it. */
  async function focusItem(key: string): Promise<void> {
    lead(key);
    await nextTick();
    elementOf(key)?.scrollIntoView({ block: 'nearest' });
    elementOf(key)?.focus({ preventScroll: true });
  }

  /** Gives the keys to the list without scrolling it: to what is selected, if anything is. */
  async function focus(): Promise<void> {
    const selected = items.value.find(({ key }) => selectedKeys.value?.has(key));
    if (selected) activeKey.value = selected.key;
    await nextTick();
    const element = list.isLoading() ? scroller.value : (elementOf(entryKey.value) ?? scroller.value);
    element?.focus({ preventScroll: true });
  }

  // The keys stay in the list when the item that had them goes.
  watch([items, list.isLoading], () => {
    const { activeElement } = document;
    if (!selectedKeys.value || !scroller.value?.contains(activeElement)) return;
    const key = keyOfElement(activeElement);
    if (activeElement === scroller.value || (key !== undefined && placeOf(key) < 0)) void focus();
  });
  watch(
    () => items.value[0]?.key,
    () => selectedKeys.value && scroller.value?.scrollTo(0, 0),
  );

  /** Does what the key stands for; false when it stands for nothing here. */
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
    // Held down, they count once.
    const isEcho = (key === 'Enter' || key === ' ') && (event.repeat || isImeComposing(event));
    if (!isEcho && !act(event, placeOf(keyOfElement(target) ?? activeKey.value))) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function itemAt(target: EventTarget | null): Item | undefined {
    const item = items.value[placeOf(keyOfElement(target))];
    return item && isSelectable(item) ? item : undefined;
  }

  /** Beside the items, and not on a head. */
  function isGround(target: EventTarget | null): boolean {
    return target === scroller.value || target === holder.value;
  }

  function onPress(event: PointerEvent): void {
    const { target } = event;
    const isDraggable = target instanceof Element && target.closest('[draggable="true"]') !== null;
    if (!isControl(target) && !isDraggable && (itemAt(target) || isGround(target))) begin(event);
  }

  /** A press that was meant for another item chooses none, and keys that follow at once are meant for that one, too. */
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
    // Asked for by a key, it belongs to the item and not to the pointer.
    const at = event.button === 2 ? event : target;
    const item = itemAt(target);
    if (item && (event.ctrlKey || event.metaKey)) select(item, event);
    else if (item) {
      lead(item.key);
      const { size = 0 } = selectedKeys.value ?? {};
      if (!selectedKeys.value?.has(item.key) && !(size > 1 && list.keepsSelection())) select(item);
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
    /** For an item's element: one of them is reached by the Tab key. */
    tabIndexOf(item: Item): 0 | -1 | undefined {
      if (!selectedKeys.value || !isSelectable(item)) return undefined;
      return item.key === entryKey.value ? 0 : -1;
    },
    focus,
    focusItem,
    expectGoing,
    selectAll: () => selectOnly(items.value),
    /** For keys that act on what is selected: on the item that has them, unless it was several that were chosen. */
    selectFocused(): void {
      const item = isAstray() ? undefined : itemAt(document.activeElement);
      const { size = 0 } = selectedKeys.value ?? {};
      if (item && size <= 1 && !selectedKeys.value?.has(item.key)) select(item);
    },
  };
}

/** How many items further a key leads. */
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

/** Answers clicks and keys itself. */
function isControl(target: EventTarget | null): boolean {
  return (
    isEditableTarget(target) ||
    (target instanceof Element && target.closest('button, a, [role="button"]') !== null)
  );
}
