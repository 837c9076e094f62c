import type { DropSide } from './layout_changes';

/**
 * Where a pane is dropped on another one: at one of its sides, or in the middle, where the two change places.
 */
export type DropPosition = DropSide | 'center';

/** The middle begins at this share of the pane's size from every edge. */
const EDGE = 0.3;

export function dropPosition(
  pointer: { clientX: number; clientY: number },
  pane: { left: number; top: number; width: number; height: number },
): DropPosition {
  if (pane.width <= 0 || pane.height <= 0) return 'center';
  const x = Math.min(1, Math.max(0, (pointer.clientX - pane.left) / pane.width));
  const y = Math.min(1, Math.max(0, (pointer.clientY - pane.top) / pane.height));
  const [fromSide, fromTop] = [Math.min(x, 1 - x), Math.min(y, 1 - y)];
  if (fromSide >= EDGE && fromTop >= EDGE) return 'center';
  if (fromSide <= fromTop) return x < 0.5 ? 'left' : 'right';
  return y < 0.5 ? 'top' : 'bottom';
}
