import { sayNames } from '../../common/say';

/** A message names so many paths, since more would hide what it says. */
const NAMED_PATHS = 5;

/** Names the first paths, and tells how many there are if those aren't all. */
export function sayPaths(paths: string[]): string {
  const some = paths.slice(0, NAMED_PATHS).map((path) => path.replace(/[\r\n]+/g, ' '));
  return sayNames(some) + (paths.length > NAMED_PATHS ? ` … (${paths.length})` : '');
}
