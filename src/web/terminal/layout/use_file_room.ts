import { useElementSize } from '@vueuse/core';
import { computed, type Ref } from 'vue';
import { boundsIn } from '../../widgets/use_edge';
import { terminalRoom } from './use_terminal_room';

export type FileSide = 'left' | 'right' | 'bottom';

/** In pixels: what files need beside terminals, and what those keep. */
const ABREAST = { min: 260, max: 760, rest: 222 };
const BELOW = { min: 180, max: 600 };
const BORDERS = 2;
/** The least that files below terminals take of the screen. */
export const FILES_BELOW_HEIGHT = BELOW.min + BORDERS;

/** The room of files that stand on that side of terminals, which have a bar of that height below them. */
export function useFileRoom(
  root: Readonly<Ref<HTMLElement | null>>,
  side: () => FileSide,
  barHeight: () => number = () => 0,
) {
  const { width, height } = useElementSize(root);
  const isBelow = computed(() => side() === 'bottom');
  const needs = computed(() =>
    isBelow.value ? { ...BELOW, rest: terminalRoom() + BORDERS + barHeight() } : ABREAST,
  );
  const room = computed(() => (isBelow.value ? height.value : width.value));
  return {
    isBelow,
    bounds: () => boundsIn(room.value, needs.value, needs.value.rest),
    /** What both of them have too little of; undefined while nothing of it is drawn. */
    lack: computed(() => {
      if (room.value === 0) return undefined;
      if (width.value < ABREAST.min + ABREAST.rest) return 'width';
      return room.value < needs.value.min + needs.value.rest ? 'height' : 'nothing';
    }),
  };
}
