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
 * spare. Where that is too little, it has its least height whatever its content: no row that comes makes it grow, and
 * takes the room of what the person uses.
 */
export function usePanelHeight(
  screen: () => HTMLElement | null | undefined,
  content: () => number,
  roomAbove: () => number | undefined,
) {
  const { height: room } = useElementSize(screen, { width: 0, height: window.innerHeight });
  return useEdge(ref(FIRST_HEIGHT), () => {
    const least = Math.min(MIN_HEIGHT, room.value / 2);
    const free = room.value - (roomAbove() ?? MIN_HEIGHT);
    const max = Math.floor(free < least ? least : Math.min(MAX_HEIGHT, free, content()));
    return { min: Math.min(MIN_HEIGHT, max), max };
  });
}
