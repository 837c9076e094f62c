/** Of a text, either a part that reads as it is, or so many of what nobody would see, in a row. */
type ExactPart = string | { sign: string; count: number } | { blankLines: number };

const FOREIGN = String.raw`[\p{sc=Cyrl}\p{sc=Grek}\p{sc=Armn}]`;
/** Of a whole word. Whatever is longer would be gone through anew for each of its letters. */
const WORD = `${FOREIGN}{0,30}`;

/**
 * What has no ink of its own, or turns the text around it: blanks that aren't the usual one, all that controls or
 * joins, letters that stay empty. Only the space, the tab and the end of a line mean what they look like, as long as
 * they don't push what follows out of sight: nobody parts two thoughts by four blank lines. Of letters that look like
 * Latin ones, those count that stand among them: they make another address or file of a known name.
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

/** For whoever has to know what a text does, and not what it looks like. */
export function exactParts(text: string): ExactPart[] {
  const parts: ExactPart[] = [];
  let end = 0;
  for (const { 0: run, 1: sign, index } of text.matchAll(UNSEEN)) {
    if (index > end) parts.push(text.slice(end, index));
    end = index + run.length;
    if (sign === undefined) {
      parts.push({ blankLines: run.split('\n').length - 1 });
      // What follows begins a line of its own.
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
