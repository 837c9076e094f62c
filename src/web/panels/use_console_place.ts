import { useResizeObserver } from '@vueuse/core';
import type { ConsoleBounds } from '../../types/panel';

const findContent = () => document.querySelector('main');

/** Consoles lie over the window's content. */
export const findConsolePlace = () => findContent()?.getBoundingClientRect();

/** Keeps the consoles in their place when the window's size changes. Gives back where that is now. */
export function useConsolePlace(): () => ConsoleBounds | undefined {
  function bounds(): ConsoleBounds | undefined {
    const place = findConsolePlace();
    // The rectangle itself has nothing that travels.
    return place && { x: place.x, y: place.y, width: place.width, height: place.height };
  }

  useResizeObserver(findContent, () => {
    const place = bounds();
    // With no console on screen it holds for the next one.
    if (place) void window.panelWindow.setBounds(place);
  });
  return bounds;
}
