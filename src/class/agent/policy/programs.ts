/**
 * Texts that are run, and are known as such only when they are about to be changed: a script that a timer starts from
 * anywhere, or settings that have a server start a program.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { LOCALES } from '../../../rules/settings';
import { type PlainTextCode, textOf } from '../../../rules/texts';
import { mayBeSettings } from './program_files';
import { bringsHarm } from './server_settings';

/**
 * For a text that nobody was asked about. Lines that `before` has already, the text in its place, do no more harm; a draft is
 * a script that nobody can have run yet.
 */
export function holdBackPrograms(path: string, after: string, before = '', isDraft = false): void {
  if (before.startsWith('#!') && !isDraft) throw heldBack('AGENT_IS_SCRIPT');
  if (mayBeSettings(path) && bringsHarm(path, after, before)) throw heldBack('AGENT_GRAVE_LINE');
}

/** Nothing was changed yet. From then on the person is asked about each change of that file. */
export const heldBack = (reason: PlainTextCode) =>
  new Refusal(say('AGENT_HELD_BACK', { needsYes: say('AGENT_NEEDS_YES'), reason: say(reason) }));

/** By its beginning the records tell such a call, in whatever language it was written down. */
export const wasHeldBack = (error: string): boolean =>
  LOCALES.some((locale) => error.startsWith(textOf(locale, 'AGENT_NEEDS_YES')));
