/** A file's rights as people write them: "755", or "1777" where special bits are set. */

/** "0755" without the digit that says nothing. */
export function shortMode(mode: string): string {
  return mode.replace(/^0(?=\d{3}$)/, '');
}

/** The digits of owner, group and others; what is no such digit counts as no right. */
export function rightDigits(text: string): number[] {
  const digits = text.length === 4 ? text.slice(1) : text;
  return [0, 1, 2].map((place) => (/[0-7]/.test(digits[place] ?? '') ? Number(digits[place]) : 0));
}

/** The text with other rights and the special bits that it had. */
export function withRights(text: string, digits: number[]): string {
  return (text.length === 4 ? text.slice(0, 1) : '') + digits.join('');
}

/**
 * What a file with the mode `own` gets of one that was edited from `start`: its special bits stay its own
 * unless they were changed. Only four digits speak of them.
 */
export function modeFor(own: string, start: string, edited: string): string {
  if (!/^[0-7]{3,4}$/.test(edited)) return edited;
  const isSpecialMeant = edited.length === 4 && (start.length < 4 || start[0] !== edited[0]);
  return isSpecialMeant ? edited : own.padStart(4, '0').slice(0, 1) + edited.slice(-3);
}
