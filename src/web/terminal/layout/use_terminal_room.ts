import { type MaybeComputedElementRef, useElementSize } from '@vueuse/core';
import { onScopeDispose, type Ref, watch } from 'vue';
import { lineHeightOf } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';

/** A terminal that shows fewer is of little use. */
const LINES = 10;
/** In pixels: what a terminal keeps free above its first line. */
const MARGIN = 8;

/** The tabs above terminals, and the bar below them. */
const BARS = 64;

/** The height of those lines in the device's font, in pixels. One terminal that is zoomed moves nothing around it. */
export const terminalRoom = () => LINES * lineHeightOf(useTerminalThemeStore().settings.font) + MARGIN;

/** What a page of terminals needs of the screen for them. */
export const terminalPageRoom = () => terminalRoom() + BARS;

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
  // By the next frame, all that can shrink has done so.
  let next = 0;
  watch(height, () => {
    cancelAnimationFrame(next);
    next = requestAnimationFrame(closeOldest);
  });
  onScopeDispose(() => cancelAnimationFrame(next));

  function closeOldest(): void {
    const [oldest] = opened;
    const isCramped = height.value > 0 && height.value < terminalRoom();
    if (oldest && opened.size > 1 && isCramped) oldest.value = false;
  }
}
