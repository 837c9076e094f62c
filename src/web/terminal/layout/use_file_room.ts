import { useElementSize } from '@vueuse/core';
import { computed, type Ref } from 'vue';
import { boundsIn } from '../../widgets/use_edge';
import { terminalRoom } from './use_terminal_room';

export type FileSide = 'left' | 'right' | 'bottom';

/** Sizes in pixels that files beside or below terminals may take; `rest` is what the terminals keep. */
const ABREAST = { min: 260, max: 760, rest: 222 };
const BELOW = { min: 180, max: 600 };
const BORDERS = 2;
/** The least height that files below terminals take. */
export const FILES_BELOW_HEIGHT = BELOW.min + BORDERS;

/**
 * Tells how much room files have on this side of the terminals. `barHeight` is the height of the bar below
 * those.
 */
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
    /** What is too small for both files and terminals; undefined while they aren't drawn. */
    lack: computed(() => {
      if (room.value === 0) return undefined;
      if (width.value < ABREAST.min + ABREAST.rest) return 'width';
      return room.value < needs.value.min + needs.value.rest ? 'height' : 'nothing';
    }),
  };
}
