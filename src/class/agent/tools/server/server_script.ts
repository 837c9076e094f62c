/** What the scripts that tools send to a server are made of. */
import { say } from '../../../../common/say';
import { TEXTS, type TextCode } from '../../../../rules/texts';
import { shellWord } from '../../../server/shell_word';

/** Ends the script with a word on why, which `tellReasons` puts in the language of the person. */
export const giveUp = (exitCode: number, why: TextCode, what?: string) =>
  `{ printf '%s\\n' ${shellWord(what === undefined ? why : `${why}: ${what}`)} >&2; exit ${exitCode}; }`;

const REASON = /^(AGENT_[A-Z\d_]+)(?:: (.*))?$/gm;

/** Of what a script has said, the reasons that it gives by their codes. */
export const tellReasons = (said: string): string =>
  said.replace(REASON, (line, code: string, what = '') =>
    // The others take no value.
    Object.hasOwn(TEXTS, code) ? say(code as 'AGENT_LINK_IN_PATH', { what }) : line,
  );

/** Ends the script where the server lacks one of them: within a pipe nobody would hear of it. */
export function requireCommands(...names: string[]): string {
  return `for name in ${names.join(' ')}; do
command -v "$name" >/dev/null || { printf 'AGENT_COMMAND_MISSING: %s\\n' "$name" >&2; exit 69; }
done`;
}

/**
 * Prints what a filter such as `head -n 100` keeps of a command's output. Behind a plain pipe only the filter's end would
 * count, and that one is content with nothing, too. Here the script ends with the code of the command when it failed,
 * and goes on when it didn't; also when it was cut short (141), since it has said enough.
 */
export function filtered(command: string, filter: string): string {
  return `{ ends=$({ { (${command}
); echo $? >&4; } | { ${filter}
} >&5 || echo $? >&4; } 4>&1); } 5>&1
case $ends in 0 | 141) ;; *) exit "\${ends##*[!0-9]}" ;; esac`;
}

/** Each line is as wide as the longest list of processes, and the model would pay for the blanks. */
export const listening = (command: string): string => filtered(command, "sed 's/ *$//'");

/** Lines such as `size=12` in the output of a script. */
export function fieldsOf(stdout: string): Record<string, string | undefined> {
  return Object.fromEntries(
    [...stdout.matchAll(/^([^=\n]+)=(.*)$/gm)].map(([, name, value]) => [name, value]),
  );
}
