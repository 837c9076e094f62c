import { computed, type Ref, ref, watch } from 'vue';
import { GLANCE } from '../../focus/glance';
import type { ListedItem } from './use_items_in_sight';

interface ItemSelection<Item extends ListedItem> {
  items: Readonly<Ref<readonly Item[]>>;
  /** The keys of the selected items; missing where nothing can be selected. */
  selectedKeys: Ref<ReadonlySet<string> | undefined>;
  isSelectable(item: Item): boolean;
  isLoading(): boolean;
}

/**
 * The selected items of a list and its active one. These are found by their places in the list, since most
 * items have no element.
 */
export function useItemSelection<Item extends ListedItem>(list: ItemSelection<Item>) {
  const { items, selectedKeys, isSelectable } = list;
  const activeKey = ref<string>();
  /** The key of the item where a selection with Shift begins. */
  let anchorKey: string | undefined;
  /** The items of the list when the active one was last among them. */
  let known = items.value;
  /** When an item became active that nobody has chosen. */
  let strayedAt = Number.NEGATIVE_INFINITY;
  let isGoingExpected = false;

  function placeOf(key: string | undefined): number {
    return key === undefined ? -1 : items.value.findIndex((item) => item.key === key);
  }

  // When the active item goes, the next one takes its place, so that the keys go on from there.
  watch([items, list.isLoading], () => {
    if (list.isLoading()) return;
    if (activeKey.value !== undefined && placeOf(activeKey.value) < 0) {
      const left = new Set(items.value.map(({ key }) => key));
      const at = known.findIndex(({ key }) => key === activeKey.value);
      const near = [...known.slice(at), ...known.slice(0, Math.max(at, 0)).reverse()];
      activeKey.value = near.find(({ key }) => left.has(key))?.key;
      if (!isGoingExpected) stray();
    }
    isGoingExpected = false;
    known = items.value;
  });

  // What is selected alone is what the keys and buttons mean, however it came to be selected. After that, the
  // arrow keys may lead on to another item.
  watch(
    () => {
      const [only, other] = selectedKeys.value ?? [];
      return other === undefined ? only : undefined;
    },
    (only) => {
      if (only !== undefined) activeKey.value = only;
    },
  );

  function keysOf(some: readonly Item[]): string[] {
    return some.filter(isSelectable).map(({ key }) => key);
  }

  function stray(): void {
    strayedAt = performance.now();
  }

  function lead(key: string): void {
    activeKey.value = key;
    strayedAt = Number.NEGATIVE_INFINITY;
  }

  function toggle(key: string, among: Iterable<string> = selectedKeys.value ?? []): void {
    const selected = new Set(among);
    if (!selected.delete(key)) selected.add(key);
    selectedKeys.value = selected;
  }

  /**
   * Selects as a click does: the item alone, with Ctrl in addition to others, and with Shift everything from
   * the last selected item on. If there is none, a key with Shift begins at `left`, the item that it leaves.
   */
  function select(
    item: Item,
    { shiftKey = false, ctrlKey = false, metaKey = false } = {},
    left?: Item,
  ): void {
    if (left && placeOf(anchorKey) < 0) anchorKey = left.key;
    lead(item.key);
    const others = ctrlKey || metaKey ? (selectedKeys.value ?? []) : [];
    const ends = [placeOf(shiftKey ? anchorKey : undefined), placeOf(item.key)].sort((a, b) => a - b);
    const [first = -1, last = -1] = ends;
    if (first < 0) {
      anchorKey = item.key;
      toggle(item.key, others);
    } else selectedKeys.value = new Set([...others, ...keysOf(items.value.slice(first, last + 1))]);
  }

  return {
    /** The key of the item that has the keyboard focus, or had it last. */
    activeKey,
    /** Makes an item active, because the person has gone to it. */
    lead,
    stray,
    /**
     * Whether the active item has just gone or moved away, so that a key pressed now is still meant for it.
     */
    isAstray: () => performance.now() - strayedAt < GLANCE,
    /**
     * Says that items will go because the person has removed them, and knows that the keys go on from the
     * next one.
     */
    expectGoing(): void {
      isGoingExpected = true;
    },
    /** The key of the one item that Tab reaches. */
    entryKey: computed(() => {
      if (!selectedKeys.value) return undefined;
      return (items.value[placeOf(activeKey.value)] ?? items.value.find(isSelectable))?.key;
    }),
    placeOf,
    toggle,
    select,
    selectOnly(some: readonly Item[]): void {
      const keys = new Set(keysOf(some));
      selectedKeys.value = keys;
      const [first] = keys;
      if (first !== undefined && !keys.has(activeKey.value ?? '')) lead(first);
    },
  };
}
