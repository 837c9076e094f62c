import { useElementSize } from '@vueuse/core';
import { ref } from 'vue';
import { useEdge } from '../../widgets/use_edge';

/** The height in pixels, like those that follow. A panel with few rows is lower. */
const FIRST_HEIGHT = 280;
const MAX_HEIGHT = 600;
/** The least height of the panel, and of what stands above it. On a small screen, the panel may have half. */
const MIN_HEIGHT = 180;

/**
 * The height of a panel at the bottom of a screen. It is no more than the content needs and than what stands
 * above can spare. Where that is too little, the panel has its least height whatever its content, so that a
 * new row doesn't make it grow into the room of what the person is using.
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
