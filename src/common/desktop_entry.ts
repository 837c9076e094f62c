/**
 * Quotes a path as one argument in the `Exec` line of a desktop entry. Two rules apply, one after the other:
 * inside quotes `"`, `` ` ``, `$` and `\` need a backslash and `%` is doubled; then every backslash is
 * doubled once more, because the line is itself an escaped text.
 */
export function quoteExecArgument(path: string): string {
  const quoted = path.replaceAll(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}
