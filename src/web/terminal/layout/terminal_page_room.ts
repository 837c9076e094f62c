import { FILES_BELOW_HEIGHT } from './use_file_room';
import { terminalRoom } from './use_terminal_room';

/** In pixels: the tabs above terminals, with their lines, and the bar below them before it is drawn. */
const TABS_HEIGHT = 36;
const BAR_HEIGHT = 28;

/** What a page of terminals needs of the screen: for them, their tabs, the bar below them, and files that lie there. */
export const terminalPageRoom = (barHeight = 0, hasFilesBelow = false) =>
  TABS_HEIGHT + terminalRoom() + (barHeight || BAR_HEIGHT) + (hasFilesBelow ? FILES_BELOW_HEIGHT : 0);
