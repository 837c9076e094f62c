import { computed, type Ref, ref, watch } from 'vue';
import { GLANCE } from '../../focus/glance';
import type { ListedItem } from './use_items_in_sight';

interface ItemSelection<Item extends ListedItem> {
  items: Readonly<Ref<readonly Item[]>>;
  /** Missing where nothing can be selected. */
  selectedKeys: Ref<ReadonlySet<string> | undefined>;
  isSelectable(item: Item): boolean;
  isLoading(): boolean;
}

/** What is selected in a list and where its keys go on, reckoned by places: most items have no element. */
export function useItemSelection<Item extends ListedItem>(list: ItemSelection<Item>) {
  const { items, selectedKeys, isSelectable } = list;
  const activeKey = ref<string>();
  /** Where a selection with Shift begins. */
  let anchorKey: string | undefined;
  /** The items among which the active one stood last. */
  let known = items.value;
  /** When the keys came to an item that nobody has chosen. */
  let strayedAt = Number.NEGATIVE_INFINITY;
  let isGoingExpected = false;

  function placeOf(key: string | undefined): number {
    return key === undefined ? -1 : items.value.findIndex((item) => item.key === key);
  }

  // An item that goes leaves its place to the next one, so that the keys go on from there.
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
   * As a click does: the item alone, with Ctrl beside the others, with Shift all from the last one on. A key
   * with Shift begins at the item that it leaves, if there is no last one.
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
    /** The item that has the keys, or had them last. */
    activeKey,
    /** The person, or the owner for them, goes to an item. */
    lead,
    stray,
    /** What is pressed now is still meant for an item that has just gone, or moved away. */
    isAstray: () => performance.now() - strayedAt < GLANCE,
    /** The person has asked for whatever goes with the next change, and knows that the keys go on from there. */
    expectGoing(): void {
      isGoingExpected = true;
    },
    /** The one item that the Tab key reaches. */
    entryKey: computed(() => {
      if (!selectedKeys.value) return undefined;
      return (items.value[placeOf(activeKey.value)] ?? items.value.find(isSelectable))?.key;
    }),
    placeOf,
    toggle,
    select,
    selectOnly(some: readonly Item[]): void {
      selectedKeys.value = new Set(keysOf(some));
    },
  };
}
