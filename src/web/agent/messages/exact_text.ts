/** A part of a text: either text that reads as it is, or a number of equal invisible characters in a row. */
type ExactPart = string | { sign: string; count: number } | { blankLines: number };

const FOREIGN = String.raw`[\p{sc=Cyrl}\p{sc=Grek}\p{sc=Armn}]`;
/**
 * The rest of a word. Its length is limited because the search would go through a longer one again for each
 * of its letters.
 */
const WORD = `${FOREIGN}{0,30}`;

/**
 * Matches what a person would overlook: characters without ink, such as unusual spaces, control and joining
 * characters and empty letters, and characters that turn the text around. Spaces, tabs and line ends are left
 * alone, except for four or more blank lines, which could push the rest of the text out of sight. Letters
 * that look like Latin ones match only among Latin letters, where they make another address or file of a
 * known name.
 */
const UNSEEN = new RegExp(
  [
    String.raw`(?<=^|\n)(?:[\t ]*\n){4,}`,
    String.raw`((?![\n\t ])[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]`,
    String.raw`(?<=\p{sc=Latn}${WORD})${FOREIGN}`,
    String.raw`${FOREIGN}(?=${WORD}\p{sc=Latn}))\1*`,
  ].join('|'),
  'gu',
);

/** Splits a text into parts for a person who must know what it does, and not only what it looks like. */
export function exactParts(text: string): ExactPart[] {
  const parts: ExactPart[] = [];
  let end = 0;
  for (const { 0: run, 1: sign, index } of text.matchAll(UNSEEN)) {
    if (index > end) parts.push(text.slice(end, index));
    end = index + run.length;
    if (sign === undefined) {
      parts.push({ blankLines: run.split('\n').length - 1 });
      // The last line end stays with the text that follows, so that this begins on a line of its own.
      end -= 1;
      continue;
    }
    const code = sign.codePointAt(0) ?? 0;
    parts.push({
      sign: `U+${code.toString(16).toUpperCase().padStart(4, '0')}`,
      count: run.length / sign.length,
    });
  }
  if (end < text.length) parts.push(text.slice(end));
  return parts;
}
