/** The width in page pixels of the edges by which a window without a system frame is resized. */
export const EDGE_WIDTH = 4;

/**
 * Whether the window has edges to drag, which it doesn't while it fills the screen. `innerWidth` is compared
 * because the browser updates `outerWidth` a moment later.
 */
export const hasEdges = () => innerWidth < screen.availWidth || innerHeight < screen.availHeight;
