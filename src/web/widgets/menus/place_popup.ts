/** Pixels between a pop-up and the window's edges. */
const MARGIN = 8;

export interface Point {
  left: number;
  top: number;
}

/**
 * On which side of an element a pop-up stands. Below and above, their left edges line up; beside it, their
 * tops.
 */
export type PopUpSide = 'below' | 'above' | 'beside';

/**
 * The position for a pop-up of this size. Where the window ends, it moves to the other side, and it always
 * stays inside the window.
 */
export function placePopup(
  popup: { width: number; height: number },
  at: { left: number; right: number; top: number; bottom: number },
  side: PopUpSide,
): Point {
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
