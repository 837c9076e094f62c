/** Distance that a menu keeps from the window's edges. */
const MARGIN = 8;

export interface Place {
  left: number;
  top: number;
}

/**
 * Where a popup of that size stands at a pointer or an element (`below` it), or at a menu's item (`beside`
 * it): on the other side where the window ends, and always inside it.
 */
export function placePopup(
  popup: { width: number; height: number },
  at: { left: number; right: number; top: number; bottom: number },
  side: 'below' | 'beside',
): Place {
  const { innerWidth, innerHeight } = window;
  const below = side === 'below';
  return {
    left: along(popup.width, below ? at.left : at.right, below ? at.right : at.left, innerWidth),
    top: along(popup.height, below ? at.bottom : at.top, below ? at.top : at.bottom, innerHeight),
  };
}

/** Begins at `start`, or ends at `otherwise` if there is no room. */
function along(size: number, start: number, otherwise: number, limit: number): number {
  const wanted = start + size + MARGIN <= limit ? start : otherwise - size;
  return Math.max(MARGIN, Math.min(wanted, limit - size - MARGIN));
}
