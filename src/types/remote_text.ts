/** The code of a refused save: the file no longer holds what was loaded. */
export const TEXT_CHANGED = 'TEXT_CHANGED';
/** The code of a refused save: the file no longer exists. */
export const TEXT_GONE = 'TEXT_GONE';
