/**
 * Of a name or a line that a server sends, in characters; no disk has longer names. The browser takes ever longer to draw
 * accents that pile up on one letter, 100,000 of them ten seconds, and the window stands still meanwhile.
 */
const LONGEST = 2000;

export const isShortLine = (text: string): boolean => text.length <= LONGEST;

export const shortLine = (text: string): string => text.slice(0, LONGEST);
