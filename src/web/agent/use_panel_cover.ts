import { useWindowSize } from '@vueuse/core';
import { computed } from 'vue';

/** In pixels. In a narrower window there is no room for the panel beside a screen. */
const ROOM_BESIDE = 1100;

/** Whether the panel lies over the screen, which can't be used then until the panel is closed. */
export function usePanelCover(isOpenBeside: () => boolean) {
  const { width } = useWindowSize();
  return computed(() => isOpenBeside() && width.value < ROOM_BESIDE);
}
