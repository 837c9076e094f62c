import { useElementSize } from '@vueuse/core';
import { computed } from 'vue';
import { useSidePaneResize } from '../../widgets/use_side_pane_resize';

/** In pixels, like all that follow. */
const FIRST_HEIGHT = 280;
const MAX_HEIGHT = 600;
/** As little as the panel has, and as little as it leaves to what stands above it; half of a small screen. */
const MIN_HEIGHT = 180;

/** The height of a panel at the bottom of a screen, of which the screen's own height sets the bounds. */
export function usePanelHeight(screen: () => HTMLElement | null | undefined) {
  const { leftWidth: wanted, dragging, ...drag } = useSidePaneResize(FIRST_HEIGHT, 0, 'bottom', MAX_HEIGHT);
  const { height: room } = useElementSize(screen, { width: 0, height: window.innerHeight });

  const max = computed(() => {
    const free = room.value - Math.min(MIN_HEIGHT, room.value / 2);
    return Math.floor(Math.max(0, Math.min(MAX_HEIGHT, free)));
  });
  const min = computed(() => Math.min(MIN_HEIGHT, max.value));
  const height = computed({
    get: () => Math.round(Math.min(max.value, Math.max(min.value, wanted.value))),
    set(next) {
      wanted.value = next;
    },
  });

  return {
    height,
    min,
    max,
    dragging,
    startDrag(event: MouseEvent): void {
      wanted.value = height.value;
      drag.startDrag(event);
    },
    stopDrag: drag.stopDrag,
  };
}
