import { useWindowSize } from '@vueuse/core';
import { computed } from 'vue';

/** In pixels, of the window: below it there is no room beside a screen for the panel. */
const ROOM_BESIDE = 1100;

/** Whether the panel lies over the screen, which can't be used until it is closed. */
export function usePanelCover(isOpenBeside: () => boolean) {
  const { width } = useWindowSize();
  return computed(() => isOpenBeside() && width.value < ROOM_BESIDE);
}
