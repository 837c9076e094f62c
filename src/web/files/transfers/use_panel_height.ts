import { useElementSize } from '@vueuse/core';
import { ref } from 'vue';
import { useEdge } from '../../widgets/use_edge';

/** In pixels, like all that follow. Fewer rows take less. */
const FIRST_HEIGHT = 280;
const MAX_HEIGHT = 600;
/** As little as the panel has, and as little as it leaves to what stands above it; half of a small screen. */
const MIN_HEIGHT = 180;

/**
 * The height of a panel at the bottom of a screen: no more than its content needs, and than what stands above it can
 * spare.
 */
export function usePanelHeight(
  screen: () => HTMLElement | null | undefined,
  content: () => number,
  roomAbove: () => number | undefined,
) {
  const { height: room } = useElementSize(screen, { width: 0, height: window.innerHeight });
  return useEdge(ref(FIRST_HEIGHT), () => {
    const free = Math.max(room.value - (roomAbove() ?? MIN_HEIGHT), Math.min(MIN_HEIGHT, room.value / 2));
    const max = Math.floor(Math.max(0, Math.min(MAX_HEIGHT, free, content())));
    return { min: Math.min(MIN_HEIGHT, max), max };
  });
}
