/**
 * Shortens a text to `length` characters. A log tells at its end what went wrong, so most of that stays, and a
 * quarter is from the beginning. `mark` stands for what is missing between them.
 */
export function withoutMiddle(text: string, length: number, mark: string): string {
  if (text.length <= length) return text;
  const gap = mark.length < length ? mark : '';
  const kept = length - gap.length;
  const beginning = text.slice(0, Math.floor(kept / 4));
  const end = text.slice(text.length - kept + beginning.length);
  // A cut may go through a character that has two code units, whose halves are no text.
  return beginning.replace(/[\uD800-\uDBFF]$/, '') + gap + end.replace(/^[\uDC00-\uDFFF]/, '');
}
