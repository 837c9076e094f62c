import type { DropSide } from './layout_changes';

/** At a side of a pane, or in its middle, where the two panes trade places. */
export type DropPosition = DropSide | 'center';

/** Further than this share from every edge is the middle. */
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
