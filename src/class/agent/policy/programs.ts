/**
 * Texts that are run: those whose name tells it, and those that are found only when they are about to be changed. Such are
 * a script that a timer starts from anywhere, or a line in the settings of a web server that has it start a program, or
 * give the system's own files to everybody.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { LOCALES } from '../../../rules/settings';
import { type PlainTextCode, textOf } from '../../../rules/texts';

const GRAVE_LINE = new RegExp(
  [
    // Settings that name a command which their program runs by itself: `PostUp`, `archive_command`, `dhcp-script`.
    String.raw`^\s*["']?(external-check\s+)?[\w.-]*(command|cmd|exec|script|hook|program|updown|(pre|post)-?(up|down))["']?(\s*[=:]\s*["'[]?|\s+["']?(?=[/|]))[^\s"'#]`,
    String.raw`^\s*\w*(load_?module|plugin[-_]load\w*|preload_libraries|dynamic_path|lua-load)\b[\s=]+["']?[^\s"']`,
    String.raw`\$\{run\s*\{`,
    // Whoever reaches one of these is root, or has the machine's own keys.
    String.raw`/docker\.sock\b|\b169\.254\.169\.254\b`,
    String.raw`^\s*(error|custom|transfer|global|forensic)log\s+["']?\|`,
    String.raw`^\s*rewritemap\s+\S+\s+["']?prg:|^\s*sslpassphrasedialog\s+["']?(exec:|\|)`,
    String.raw`^\s*(init(_worker)?_by_lua|perl_require|perl_modules)`,
    String.raw`^[^#;]*\bauto_(pre|ap)pend_file["'\]]*[\s=]+["']?[^\s"';=]`,
    String.raw`(^|[\s{;])(root|alias|documentroot|alias\s+\S+)\s+["']?/((etc|root|proc)(/[^;]*)?|(home|var|usr|opt|srv)/?)?["']?\s*(;|$)`,
  ].join('|'),
  'i',
);

/** By one in a folder of theirs people make pages of what was text. The server's own settings name the usual ones so. */
const NEW_KIND_OF_PAGE =
  /^\s*(sethandler|addhandler|forcetype|action|script|addtype\s+\S*(php|cgi|parsed)|options\s.*(execcgi|includes)|(set|add)outputfilter\s+includes)/i;

/**
 * Belongs right before a text is written that the person may never have been asked about. Lines that `before` has already,
 * the text in its place, do no more harm.
 */
export function holdBackPrograms(
  { isUnasked }: { isUnasked?: boolean },
  path: string,
  after: string,
  before = '',
): void {
  if (!isUnasked) return;
  if (before.startsWith('#!')) throw heldBack('AGENT_IS_SCRIPT');
  const old = new Set(before.split('\n'));
  const isGrave = (line: string) =>
    GRAVE_LINE.test(line) || (path.endsWith('/.htaccess') && NEW_KIND_OF_PAGE.test(line));
  if (after.split('\n').some((line) => isGrave(line) && !old.has(line))) throw heldBack('AGENT_GRAVE_LINE');
}

/** Nothing was changed yet. From then on the person is asked about each change of that file. */
export const heldBack = (reason: PlainTextCode) =>
  new Refusal(say('AGENT_HELD_BACK', { needsYes: say('AGENT_NEEDS_YES'), reason: say(reason) }));

/** By its beginning the records tell such a call, in whatever language it was written down. */
export const wasHeldBack = (error: string): boolean =>
  LOCALES.some((locale) => error.startsWith(textOf(locale, 'AGENT_NEEDS_YES')));
