/**
 * Texts that are run, which no path tells: a script that a timer starts from anywhere, or a line in the settings of a web
 * server that has it start a program as root, or give the system's own files to everybody. They are found only when they
 * are about to be changed.
 */
import { Refusal } from '../../../common/errors';

const GRAVE_LINE = new RegExp(
  [
    String.raw`^\s*(error|custom|transfer|global|forensic)log\s+["']?\|`,
    String.raw`^\s*rewritemap\s+\S+\s+["']?prg:|^\s*sslpassphrasedialog\s+["']?(exec:|\|)`,
    String.raw`^\s*(init(_worker)?_by_lua|perl_require|perl_modules)`,
    String.raw`(^|[\s{;])(root|alias|documentroot|alias\s+\S+)\s+["']?/((etc|root|proc)(/[^;]*)?|(home|var|usr|opt|srv)/?)?["']?\s*(;|$)`,
  ].join('|'),
  'i',
);

/** Whether the new text has such a line that the old one lacks. */
export function addsGraveLine(before: string, after: string): boolean {
  const old = new Set(before.split('\n'));
  return after.split('\n').some((line) => GRAVE_LINE.test(line) && !old.has(line));
}

/** By it the records tell that a call was held back. */
const HELD_BACK = '需要用户确认';

/** Nothing was changed yet. From then on the person is asked about each change of that file. */
export const heldBack = (reason: string) =>
  new Refusal(`${HELD_BACK}：${reason}，尚未更改。请原样再调用一次，由用户决定`);

export const wasHeldBack = (error: string): boolean => error.startsWith(HELD_BACK);
