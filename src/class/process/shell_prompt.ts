/** Their line editor is always at work while they wait for a command. */
const EDITS_LINES = /^(?:r?bash|vbash|zsh|fish)$/;

/**
 * Whether a shell that holds its terminal waits for a command, and isn't in a loop of its own builtins. `modes` is what
 * `stty -a` prints, or anything else where nobody can say.
 */
export function isAtPrompt(name: string, state: string, modes: string): boolean {
  const words = new Set(modes.split(/\s+/));
  const knowsModes = words.has('icanon') || words.has('-icanon');
  // A shell without an editor waits for a command as it waits in its `read`: at work is only one that computes.
  if (!knowsModes || !EDITS_LINES.test(name)) return state !== 'R';
  // An editor draws each key itself. It also tells Enter from Ctrl+J, which a `read` of single keys doesn't.
  const tellsEnter = words.has('-icrnl') || words.has('inlcr');
  return words.has('-icanon') && words.has('-echo') && tellsEnter;
}
