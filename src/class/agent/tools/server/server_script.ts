/** What the scripts that tools send to a server are built from. */
import { say } from '../../../../common/say';
import { TEXTS, type TextCode } from '../../../../rules/texts';
import { shellWord } from '../../../server/shell_word';

/**
 * Ends the script with the code of a reason, which `tellReasons` turns into a text in the person's language.
 */
export const giveUp = (exitCode: number, why: TextCode, what?: string) =>
  `{ printf '%s\\n' ${shellWord(what === undefined ? why : `${why}: ${what}`)} >&2; exit ${exitCode}; }`;

const REASON = /^(AGENT_[A-Z\d_]+)(?:: (.*))?$/gm;

/** Replaces the codes of reasons in the output of a script by their texts. */
export const tellReasons = (said: string): string =>
  said.replace(REASON, (line, code: string, what = '') =>
    // Texts without the value `what` ignore it.
    Object.hasOwn(TEXTS, code) ? say(code as 'AGENT_LINK_IN_PATH', { what }) : line,
  );

/** Ends the script if the server lacks one of these commands. Within a pipe nobody would notice. */
export function requireCommands(...names: string[]): string {
  return `for name in ${names.join(' ')}; do
command -v "$name" >/dev/null || { printf 'AGENT_COMMAND_MISSING: %s\\n' "$name" >&2; exit 69; }
done`;
}

/**
 * Prints what a filter such as `head -n 100` keeps of a command's output. In a plain pipe only the exit code
 * of the filter would count, and that one succeeds even without input. Here the script ends with the
 * command's code if the command has failed. It goes on if the command was only cut short by the filter (141).
 */
export function filtered(command: string, filter: string): string {
  return `{ ends=$({ { (${command}
); echo $? >&4; } | { ${filter}
} >&5 || echo $? >&4; } 4>&1); } 5>&1
case $ends in 0 | 141) ;; *) exit "\${ends##*[!0-9]}" ;; esac`;
}

/**
 * Removes the blanks at the end of each line: lines are as wide as the longest list of processes, and the
 * model would pay for them.
 */
export const listening = (command: string): string => filtered(command, "sed 's/ *$//'");

/** Reads lines such as `size=12` from the output of a script. */
export function fieldsOf(stdout: string): Record<string, string | undefined> {
  return Object.fromEntries(
    [...stdout.matchAll(/^([^=\n]+)=(.*)$/gm)].map(([, name, value]) => [name, value]),
  );
}
