import { useResizeObserver } from '@vueuse/core';
import { onMounted, shallowRef } from 'vue';
import { EDGE_WIDTH, hasEdges } from '../../rules/window_edges';
import type { ConsoleBounds } from '../../types/panel';

const findContent = () => document.querySelector('main');

/** Consoles lie over the window's content, but not over the edges by which the window is resized. */
export function findConsolePlace(): DOMRect | undefined {
  const content = findContent()?.getBoundingClientRect();
  const edge = window.utils.capabilities.frameless && hasEdges() ? EDGE_WIDTH : 0;
  if (!content) return undefined;
  const width = Math.min(content.right, innerWidth - edge) - content.x;
  return new DOMRect(content.x, content.y, width, Math.min(content.bottom, innerHeight - edge) - content.y);
}

/** Keeps the consoles in their place when the window's size changes. Gives back where that is now. */
export function useConsolePlace(): () => ConsoleBounds | undefined {
  function bounds(): ConsoleBounds | undefined {
    const place = findConsolePlace();
    // The rectangle itself has nothing that travels.
    return place && { x: place.x, y: place.y, width: place.width, height: place.height };
  }

  const content = shallowRef<HTMLElement | null>();
  // At a start it comes together with what lies in it.
  onMounted(() => {
    content.value = findContent();
  });
  useResizeObserver(content, () => {
    const place = bounds();
    // With no console on screen it holds for the next one.
    if (place) void window.panelWindow.setBounds(place);
  });
  return bounds;
}
