import { type MaybeComputedElementRef, unrefElement, useElementSize } from '@vueuse/core';
import { onScopeDispose, type Ref, watch } from 'vue';
import { lineHeightOf } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';

/** A terminal with fewer lines is of little use. */
const LINES = 10;
/** The room above a terminal's first line, in pixels. */
const MARGIN = 8;

/**
 * The height of a usable terminal in the device's font, in pixels. Zooming a single terminal doesn't change
 * it, so nothing around it moves.
 */
export const terminalRoom = () => LINES * lineHeightOf(useTerminalThemeStore().settings.font) + MARGIN;

/**
 * Keeps terminals in sight when parts open below them. When the parts need too much room, the one that was
 * opened first closes.
 */
export function useTerminalRoom(terminals: MaybeComputedElementRef, parts: Ref<boolean>[]): void {
  /** The open parts, in the order in which they were opened. */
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
  /**
   * Waits two frames: observers of sizes answer one frame late, and by the second everything that can shrink
   * has done so.
   */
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
    // Looks again by itself: if the terminals had no height before and still have none, no event tells of it.
    lookSoon();
  }
}
