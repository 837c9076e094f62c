/** Recognises settings that make a server start a program, by their text, when they are about to be changed. */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { LOCALES } from '../../../rules/settings';
import { type PlainTextCode, textOf } from '../../../rules/texts';
import { mayBeSettings } from './program_files';
import { bringsHarm } from './server_settings';

/**
 * Refuses a text that nobody was asked about when it would change what is run. `before` is the text that it
 * replaces: lines that stand there already do no more harm.
 */
export function holdBackPrograms(path: string, after: string, before = ''): void {
  if (mayBeSettings(path) && bringsHarm(path, after, before)) throw heldBack('AGENT_GRAVE_LINE');
}

/**
 * The refusal of a change that wasn't made. From then on the person is asked about each change of that file.
 */
export class HeldBack extends Refusal {
  constructor(readonly reason: string) {
    super(say('AGENT_HELD_BACK', { needsYes: say('AGENT_NEEDS_YES'), reason }));
  }
}

export const heldBack = (reason: PlainTextCode) => new HeldBack(say(reason));

/**
 * Whether a stored error says that the call was held back. Its beginning tells that, in whatever language it
 * was written.
 */
export const wasHeldBack = (error: string): boolean =>
  LOCALES.some((locale) => error.startsWith(textOf(locale, 'AGENT_NEEDS_YES')));
