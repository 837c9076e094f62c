import { sayNames } from '../../common/say';

/** So many paths are named in a message. More would hide what it says. */
const NAMED_PATHS = 5;

/** The first paths by their names, and how many there are if those aren't all. */
export function sayPaths(paths: string[]): string {
  const some = paths.slice(0, NAMED_PATHS).map((path) => path.replace(/[\r\n]+/g, ' '));
  return sayNames(some) + (paths.length > NAMED_PATHS ? ` … (${paths.length})` : '');
}
