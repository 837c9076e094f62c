/** Widths and gaps of the title bar, in pixels. */
const SIDE_COLUMN = 38;
/** The room for the three window buttons that macOS draws here. */
const MAC_INSET = 92;
const INSET = 8;
/** The distance from the inset to the title, with room for the logo. */
const TITLE_OFFSET = 44;
const FOLDED_TITLE = 112;
const GAP = 6;
const ROW_TITLE_GAP = 6;

interface Surroundings {
  hasMacButtons: boolean;
  /** Whether the screen has a side pane. */
  hasPane: boolean;
  paneUnfolded: boolean;
  paneWidth: number;
  /** Whether there is only room for the tabs. */
  tabsOnly: boolean;
}

interface Placement {
  inset: number;
  /** The title's position; missing if no title is shown. Without `left`, the title follows the logo. */
  title?: { left?: number; width?: number; gap?: number };
  /** The distance to the tabs from the logo, or from the title if that follows the logo. */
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
