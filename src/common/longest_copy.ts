/**
 * How long after its beginning new content may still be on its way into a file that is on the same disk, for a slow one.
 * Who changes the file later than that is somebody else, also where the copy was cut off.
 */
export const longestCopyMs = (bytes: number): number => 5000 + bytes / 2000;
