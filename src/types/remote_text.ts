/** The code of a save that was refused: the file holds something else than what was loaded. */
export const TEXT_CHANGED = 'TEXT_CHANGED';
/** The same where there is no such file any more. */
export const TEXT_GONE = 'TEXT_GONE';
