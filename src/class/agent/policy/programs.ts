/**
 * Texts that are run, which no path tells: a script that a timer starts from anywhere, or a line in the settings of a web
 * server that has it start a program as root, or give the system's own files to everybody. They are found only when they
 * are about to be changed.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { LOCALES } from '../../../rules/settings';
import { type PlainTextCode, textOf } from '../../../rules/texts';

const GRAVE_LINE = new RegExp(
  [
    String.raw`^\s*(error|custom|transfer|global|forensic)log\s+["']?\|`,
    String.raw`^\s*rewritemap\s+\S+\s+["']?prg:|^\s*sslpassphrasedialog\s+["']?(exec:|\|)`,
    String.raw`^\s*(init(_worker)?_by_lua|perl_require|perl_modules)`,
    String.raw`(^|[\s{;])(root|alias|documentroot|alias\s+\S+)\s+["']?/((etc|root|proc)(/[^;]*)?|(home|var|usr|opt|srv)/?)?["']?\s*(;|$)`,
  ].join('|'),
  'i',
);

/**
 * Belongs right before a text is written that the person may never have been asked about. Lines that `before` has already,
 * the text in its place, do no more harm.
 */
export function holdBackPrograms({ isUnasked }: { isUnasked?: boolean }, after: string, before = ''): void {
  if (!isUnasked) return;
  if (before.startsWith('#!')) throw heldBack('AGENT_IS_SCRIPT');
  const old = new Set(before.split('\n'));
  if (after.split('\n').some((line) => GRAVE_LINE.test(line) && !old.has(line)))
    throw heldBack('AGENT_GRAVE_LINE');
}

/** Nothing was changed yet. From then on the person is asked about each change of that file. */
export const heldBack = (reason: PlainTextCode) =>
  new Refusal(say('AGENT_HELD_BACK', { needsYes: say('AGENT_NEEDS_YES'), reason: say(reason) }));

/** By its beginning the records tell such a call, in whatever language it was written down. */
export const wasHeldBack = (error: string): boolean =>
  LOCALES.some((locale) => error.startsWith(textOf(locale, 'AGENT_NEEDS_YES')));
