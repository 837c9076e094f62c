/** Milliseconds without a key until what was typed is stored as a draft. */
export const DRAFT_AFTER = 750;
/**
 * Milliseconds until a draft that couldn't be stored is tried again. The person may have gone, and type no
 * more.
 */
export const TRY_AGAIN_AFTER = 5000;
