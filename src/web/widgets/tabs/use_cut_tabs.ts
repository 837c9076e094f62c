import { useEventListener, useResizeObserver } from '@vueuse/core';
import { nextTick, type Ref, shallowRef, watch } from 'vue';

function beginWithWholeTab(row: HTMLElement): void {
  const { left } = row.getBoundingClientRect();
  const starts = [...row.children].map((tab) => tab.getBoundingClientRect().left - left);
  const cutOff = starts.find((start) => start > -1) ?? 0;
  if (row.scrollLeft === 0 || cutOff < 2) return;
  const room = row.scrollWidth - row.clientWidth - row.scrollLeft;
  row.style.setProperty('--rest', `${Math.max(0, Math.ceil(cutOff - room))}px`);
  row.scrollLeft += cutOff;
}

/**
 * For a row of tabs that may be too long for its place. Keeps the active tab in view, lets the mouse wheel
 * scroll the row, and gives the tabs that are not wholly visible. The row's children have to be the tabs in
 * their order. After the last one, the row keeps the room free that `--rest` says.
 */
export function useCutTabs<Tab>(
  row: Readonly<Ref<HTMLElement | null>>,
  tabs: () => readonly Tab[],
  isActive: (tab: Tab) => boolean,
): Readonly<Ref<readonly Tab[]>> {
  const cut = shallowRef<readonly Tab[]>([]);

  function findCut(): void {
    if (!row.value) return;
    const view = row.value.getBoundingClientRect();
    // On a screen that isn't shown, elements have no positions.
    if (view.width === 0) return;
    const places = [...row.value.children].map((tab) => tab.getBoundingClientRect());
    cut.value = tabs().filter((_, at) => {
      const place = places[at];
      return place !== undefined && (place.left < view.left - 1 || place.right > view.right + 1);
    });
  }

  async function bringIntoView(): Promise<void> {
    await nextTick();
    row.value?.style.setProperty('--rest', '0px');
    row.value?.children[tabs().findIndex(isActive)]?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    if (row.value) beginWithWholeTab(row.value);
    findCut();
  }

  watch(() => [tabs().length, tabs().findIndex(isActive)], bringIntoView, { immediate: true });
  // The button for the other tabs takes some of the room, too.
  useResizeObserver(row, bringIntoView);
  useEventListener(row, 'scroll', findCut, { passive: true });
  useEventListener(row, 'wheel', ({ deltaY }) => row.value?.scrollBy({ left: deltaY }), { passive: true });
  return cut;
}
