/**
 * The longest time that copying new content into a file on the same disk can take, for a slow disk. If the
 * file changes later than that after the beginning, somebody else has changed it, even if the copy was
 * interrupted.
 */
export const longestCopyMs = (bytes: number): number => 5000 + bytes / 2000;
