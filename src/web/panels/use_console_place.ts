import { useResizeObserver } from '@vueuse/core';
import type { ConsoleBounds } from '../../types/panel';

/** Consoles lie over the window's content, also when its size changes. Gives back where that is now. */
export function useConsolePlace(): () => ConsoleBounds | undefined {
  const content = document.querySelector('main');

  function findPlace(): ConsoleBounds | undefined {
    if (!content) return undefined;
    const { x, y, width, height } = content.getBoundingClientRect();
    return { x, y, width, height };
  }

  useResizeObserver(content, () => {
    const place = findPlace();
    // With no console on screen it holds for the next one.
    if (place) void window.panelWindow.setBounds(place);
  });
  return findPlace;
}
