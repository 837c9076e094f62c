import { shortLine } from '../../common/short_line';

/** Begins each part of a command's output. The part's name follows it. */
export const MARKER = '__KV_MONITOR_SECTION__';

const OPENING = new RegExp(`(?:^|\\n)${MARKER}`);

/** The parts of an output by their names. */
export function splitSections(output: string): Map<string, string> {
  const [, ...pieces] = output.split(OPENING);
  const sections = new Map<string, string>();
  for (const piece of pieces) {
    const nameEnd = piece.indexOf('\n');
    if (nameEnd >= 0) sections.set(piece.slice(0, nameEnd).trim(), piece.slice(nameEnd).trim());
  }
  return sections;
}

/** The lines of a text without the blank ones. */
export function linesOf(text: string): string[] {
  return text.split('\n').flatMap((line) => shortLine(line.trim()) || []);
}

/** Reads a counter: undefined unless the word is a number, and not below zero. */
export function countOf(word: string | undefined): number | undefined {
  const count = word ? Number(word) : Number.NaN;
  return Number.isFinite(count) && count >= 0 ? count : undefined;
}

/** The share in percent, with two decimals and never outside 0 to 100. */
export function percentOf(part: number, whole: number): number {
  if (whole === 0) return 0;
  return Math.round(Math.min(100, Math.max(0, (part / whole) * 100)) * 100) / 100;
}
