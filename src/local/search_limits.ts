/** Limits of a search, which hold for the program and its helper. */

/** Larger files aren't searched: they are no texts that somebody reads. */
export const SEARCHED_FILE_BYTES = 2 * 1024 * 1024;
/** Names that one search looks at. */
export const SEARCHED_ENTRIES = 100_000;
