/** Widths and gaps of the title bar, in pixels. */
const SIDE_COLUMN = 38;
/** macOS draws its own three buttons here. */
const MAC_INSET = 92;
const INSET = 8;
/** From the inset to the title, which leaves room for the brand mark. */
const TITLE_OFFSET = 44;
const FOLDED_TITLE = 112;
const GAP = 6;
const ROW_TITLE_GAP = 6;

interface Surroundings {
  hasMacButtons: boolean;
  /** The screen has a side pane. */
  hasPane: boolean;
  paneUnfolded: boolean;
  paneWidth: number;
  /** The tabs need all the room. */
  tabsOnly: boolean;
}

interface Placement {
  inset: number;
  /** Without a left edge the title follows the brand mark in the row; without a title none is shown. */
  title?: { left?: number; width?: number; gap?: number };
  /** From the brand mark, or from the title where that stands in the row, to the tabs. */
  tabsGap: number;
}

/** Puts the title above the screen's side pane and the tabs above its main area. */
export function placeTitle(around: Surroundings): Placement {
  const inset = around.hasMacButtons ? MAC_INSET : INSET;
  if (around.tabsOnly) return { inset, tabsGap: GAP };
  if (!around.hasPane) return { inset, title: { gap: ROW_TITLE_GAP }, tabsGap: GAP };
  const left = inset + TITLE_OFFSET;
  if (!around.paneUnfolded) {
    return { inset, title: { left, width: FOLDED_TITLE }, tabsGap: GAP + FOLDED_TITLE + GAP };
  }
  return {
    inset,
    title: { left, width: Math.max(0, SIDE_COLUMN + around.paneWidth - 2 - left) },
    tabsGap: around.paneWidth + GAP - (inset - INSET) - 10,
  };
}
