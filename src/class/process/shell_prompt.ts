/** Their line editor is always at work while they wait for a command. */
const EDITS_LINES = /^(?:r?bash|vbash|zsh|tcsh|fish)$/;

/**
 * Whether a shell that holds its terminal waits for a command, and isn't in a loop of its own builtins. A line editor
 * takes each key by itself and draws it; a running command gets whole lines, which the terminal draws.
 *
 * `modes` is what `stty -a` prints, or empty where nobody can say. A shell without an editor waits for a command as it
 * waits in its `read`: only one that computes is known to be at work.
 */
export function isAtPrompt(name: string, state: string, modes: string): boolean {
  const words = modes.split(/\s+/);
  if (words.includes('-icanon') && words.includes('-echo')) return true;
  const knowsModes = words.includes('icanon') || words.includes('-icanon');
  return !(knowsModes && EDITS_LINES.test(name)) && state !== 'R';
}
