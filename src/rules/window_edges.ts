/** How far into a window without a system frame its edges reach, by which it is resized; in the page's pixels. */
export const EDGE_WIDTH = 4;

/** A window that fills the screen has no edge to take. Its outer size would be told a moment later than its inner one. */
export const hasEdges = () => innerWidth < screen.availWidth || innerHeight < screen.availHeight;
