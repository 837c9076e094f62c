/** Milliseconds without a key until what was typed is kept. */
export const DRAFT_AFTER = 750;
/** Milliseconds after which a disk that took nothing is tried again: the person may have gone, and type no more. */
export const TRY_AGAIN_AFTER = 5000;
