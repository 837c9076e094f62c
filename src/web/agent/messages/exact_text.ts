/** Of a text, either a part that reads as it is, or so many of what nobody would see, in a row. */
type ExactPart = string | { sign: string; count: number } | { blankLines: number };

/**
 * What has no ink of its own, or turns the text around it: blanks that aren't the usual one, all that controls or
 * joins, letters that stay empty. Only the space, the tab and the end of a line mean what they look like, as long as
 * they don't push what follows out of sight: nobody parts two thoughts by four blank lines.
 */
const UNSEEN =
  /(?<=^|\n)(?:[\t ]*\n){4,}|(?![\n\t ])([\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800])\1*/gu;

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
