import { type MaybeComputedElementRef, unrefElement, useElementSize } from '@vueuse/core';
import { onScopeDispose, type Ref, watch } from 'vue';
import { lineHeightOf } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';

/** A terminal that shows fewer is of little use. */
const LINES = 10;
/** In pixels: what a terminal keeps free above its first line. */
const MARGIN = 8;

/** The height of those lines in the device's font, in pixels. One terminal that is zoomed moves nothing around it. */
export const terminalRoom = () => LINES * lineHeightOf(useTerminalThemeStore().settings.font) + MARGIN;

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
  const { height } = useElementSize(terminals);
  let next = 0;
  /** By the second frame all that can shrink has done so: what lies further out hears of a new size one frame late. */
  function lookSoon(): void {
    cancelAnimationFrame(next);
    next = requestAnimationFrame(() => {
      next = requestAnimationFrame(closeOldest);
    });
  }
  watch(height, lookSoon);
  onScopeDispose(() => cancelAnimationFrame(next));

  function closeOldest(): void {
    const [oldest] = opened;
    const element = unrefElement(terminals);
    const isCramped = element?.checkVisibility() && element.getBoundingClientRect().height < terminalRoom();
    if (!oldest || opened.size < 2 || !isCramped) return;
    oldest.value = false;
    // Terminals without any height may still have none, which is no change of it.
    lookSoon();
  }
}
