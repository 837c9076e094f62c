/** A file's rights as people write them: "755", or "1777" where special bits are set. */

/** Leaves out the leading zero of a mode such as "0755". */
export function shortMode(mode: string): string {
  return mode.replace(/^0(?=\d{3}$)/, '');
}

/** The digits for owner, group and others. Anything else counts as no rights. */
export function rightDigits(text: string): number[] {
  const digits = text.length === 4 ? text.slice(1) : text;
  return [0, 1, 2].map((place) => (/[0-7]/.test(digits[place] ?? '') ? Number(digits[place]) : 0));
}

/** The mode with other rights and the same special bits. */
export function withRights(text: string, digits: number[]): string {
  return (text.length === 4 ? text.slice(0, 1) : '') + digits.join('');
}

/**
 * The new mode of a file that had the mode `own`, after the person edited `start` into `edited`. The file
 * keeps its special bits unless they were changed, and only a mode of four digits can change them.
 */
export function modeFor(own: string, start: string, edited: string): string {
  if (!/^[0-7]{3,4}$/.test(edited)) return edited;
  const isSpecialMeant = edited.length === 4 && (start.length < 4 || start[0] !== edited[0]);
  return isSpecialMeant ? edited : own.padStart(4, '0').slice(0, 1) + edited.slice(-3);
}
