import { type MaybeComputedElementRef, useElementSize } from '@vueuse/core';
import { type Ref, watch } from 'vue';

/** In pixels: ten lines of a terminal in its usual font. */
export const TERMINAL_ROOM = 180;

/**
 * Keeps terminals in sight under all that can be opened below them. What was opened last has the room; what doesn't
 * fit any more closes, the oldest first.
 */
export function useTerminalRoom(terminals: MaybeComputedElementRef, parts: Ref<boolean>[]): void {
  /** In the order in which they were opened. */
  const opened = new Set<Ref<boolean>>();
  for (const part of parts) {
    watch(
      part,
      (isOpen) => {
        opened.delete(part);
        if (isOpen) opened.add(part);
      },
      { immediate: true, flush: 'sync' },
    );
  }
  // Out of sight they have no height.
  const { height } = useElementSize(terminals);
  // What can give way has done so by the next frame.
  let next = 0;
  watch(height, () => {
    cancelAnimationFrame(next);
    next = requestAnimationFrame(closeOldest);
  });

  function closeOldest(): void {
    const [oldest] = opened;
    const isCramped = height.value > 0 && height.value < TERMINAL_ROOM;
    if (oldest && opened.size > 1 && isCramped) oldest.value = false;
  }
}
