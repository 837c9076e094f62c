import { useResizeObserver } from '@vueuse/core';
import { onMounted, shallowRef } from 'vue';
import { EDGE_WIDTH, hasEdges } from '../../rules/window_edges';
import type { ConsoleBounds } from '../../types/panel';

const findContent = () => document.querySelector('main');

/** The place for consoles: the window's content, without the edges by which the window is resized. */
export function findConsolePlace(): DOMRect | undefined {
  const content = findContent()?.getBoundingClientRect();
  const edge = window.utils.capabilities.frameless && hasEdges() ? EDGE_WIDTH : 0;
  if (!content) return undefined;
  const width = Math.min(content.right, innerWidth - edge) - content.x;
  return new DOMRect(content.x, content.y, width, Math.min(content.bottom, innerHeight - edge) - content.y);
}

/**
 * Keeps the consoles in their place when the window's size changes. Gives a function for the present place.
 */
export function useConsolePlace(): () => ConsoleBounds | undefined {
  function bounds(): ConsoleBounds | undefined {
    const place = findConsolePlace();
    // The fields of a `DOMRect` aren't its own, so they would get lost on the way to the main process.
    return place && { x: place.x, y: place.y, width: place.width, height: place.height };
  }

  const content = shallowRef<HTMLElement | null>();
  // When the page starts, the content is created together with this component.
  onMounted(() => {
    content.value = findContent();
  });
  useResizeObserver(content, () => {
    const place = bounds();
    // If no console is on screen, this sets the place of the next one.
    if (place) void window.panelWindow.setBounds(place);
  });
  return bounds;
}
