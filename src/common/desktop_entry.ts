/**
 * A path as one argument of a desktop entry's `Exec` line. Two rules apply one after the other: inside
 * quotes `"`, `` ` ``, `$` and `\` need a backslash and `%` is doubled; then the entry's own text form
 * doubles every backslash once more.
 */
export function quoteExecArgument(path: string): string {
  const quoted = path.replaceAll(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}
