/** The position of the text at or after another position; -1 without one. */
export type FindText = (text: string, from: number) => number;

export interface FoundLine {
  /** Line and column count from 1. */
  line: number;
  column: number;
  /** The line from a little before the place. */
  preview: string;
}

const BEFORE_PLACE = 80;
const PREVIEW_LENGTH = 300;

/**
 * Finds a text. When letter case doesn't count, Unicode's own table decides, which knows more than lower
 * case.
 */
export function textFinder(query: string, caseSensitive: boolean): FindText {
  if (caseSensitive) return (text, from) => text.indexOf(query, from);
  const pattern = new RegExp(query.replace(/[$^\\.*+?()[\]{}|/]/g, '\\$&'), 'giu');
  return (text, from) => {
    pattern.lastIndex = from;
    return pattern.exec(text)?.index ?? -1;
  };
}

/** Finds the first place in each line that has one. */
export function findLines(text: string, find: FindText, limit: number): FoundLine[] {
  const found: FoundLine[] = [];
  let place = find(text, 0);
  if (place < 0) return found;
  const lineBreak = /\r\n?|\n/g;
  let next = lineBreak.exec(text);
  let line = 1;
  let start = 0;
  while (place >= 0 && found.length < limit) {
    while (next && next.index < place) {
      line += 1;
      start = lineBreak.lastIndex;
      next = lineBreak.exec(text);
    }
    const end = next?.index ?? text.length;
    const from = Math.max(start, place - BEFORE_PLACE);
    const preview = text.slice(from, Math.min(end, from + PREVIEW_LENGTH));
    found.push({ line, column: place - start + 1, preview });
    place = find(text, end);
  }
  return found;
}
