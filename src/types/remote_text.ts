/** The code of a save that was refused: the file holds something else than what was loaded. */
export const TEXT_CHANGED = 'TEXT_CHANGED';
