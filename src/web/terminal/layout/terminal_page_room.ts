import { FILES_BELOW_HEIGHT } from './use_file_room';
import { terminalRoom } from './use_terminal_room';

/**
 * Heights in pixels: the tabs above the terminals, with their borders, and the bar below them until its real
 * height is known.
 */
const TABS_HEIGHT = 36;
const BAR_HEIGHT = 28;

/**
 * The height that a page of terminals needs: its tabs, a usable terminal, the bar below it, and files if they
 * lie there.
 */
export const terminalPageRoom = (barHeight = 0, hasFilesBelow = false) =>
  TABS_HEIGHT + terminalRoom() + (barHeight || BAR_HEIGHT) + (hasFilesBelow ? FILES_BELOW_HEIGHT : 0);
