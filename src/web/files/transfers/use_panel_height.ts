import { useElementSize } from '@vueuse/core';
import { ref } from 'vue';
import { useEdge } from '../../widgets/use_edge';

/** In pixels, like all that follow. */
const FIRST_HEIGHT = 280;
const MAX_HEIGHT = 600;
/** As little as the panel has, and as little as it leaves to what stands above it; half of a small screen. */
const MIN_HEIGHT = 180;

/** The height of a panel at the bottom of a screen, of which the screen's own height sets the bounds. */
export function usePanelHeight(screen: () => HTMLElement | null | undefined) {
  const { height: room } = useElementSize(screen, { width: 0, height: window.innerHeight });
  return useEdge(ref(FIRST_HEIGHT), () => {
    const free = room.value - Math.min(MIN_HEIGHT, room.value / 2);
    const max = Math.floor(Math.max(0, Math.min(MAX_HEIGHT, free)));
    return { min: Math.min(MIN_HEIGHT, max), max };
  });
}
