/**
 * The most characters of a name or a line that a server sends. No disk has longer names. The browser takes
 * very long to draw many accents on one letter, ten seconds for 100,000 of them, and the window stands still
 * meanwhile.
 */
const LONGEST = 2000;

export const isShortLine = (text: string): boolean => text.length <= LONGEST;

export const shortLine = (text: string): string => text.slice(0, LONGEST);
