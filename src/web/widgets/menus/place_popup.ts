/** Distance that a pop-up keeps from the window's edges. */
const MARGIN = 8;

export interface Place {
  left: number;
  top: number;
}

/** Where a pop-up stands at what it belongs to: on its left edge, or at the height of its top. */
export type PopUpSide = 'below' | 'above' | 'beside';

/** Where a pop-up of that size stands: on the other side where the window ends, and always inside it. */
export function placePopup(
  popup: { width: number; height: number },
  at: { left: number; right: number; top: number; bottom: number },
  side: PopUpSide,
): Place {
  const { innerWidth, innerHeight } = window;
  const [start, otherwise] = side === 'beside' ? [at.right, at.left] : [at.left, at.right];
  const left = along(popup.width, start, otherwise, innerWidth);
  if (side === 'above' && at.top - popup.height >= MARGIN) return { left, top: at.top - popup.height };
  const [below, above] = side === 'beside' ? [at.top, at.bottom] : [at.bottom, at.top];
  return { left, top: along(popup.height, below, above, innerHeight) };
}

/** Begins at `start`, or ends at `otherwise` if there is no room. */
function along(size: number, start: number, otherwise: number, limit: number): number {
  const wanted = start + size + MARGIN <= limit ? start : otherwise - size;
  return Math.max(MARGIN, Math.min(wanted, limit - size - MARGIN));
}
