import { posix } from 'node:path';
import { eachAtOnce } from '../../common/each_at_once';

export interface LookingAround {
  exists(path: string): Promise<boolean>;
  /** Gives the names of the folders in a folder. */
  foldersIn(path: string): Promise<string[]>;
  /** So many paths are looked for together. */
  atOnce: number;
  /** How paths are written on the machine that is searched. */
  paths?: Pick<typeof posix, 'dirname' | 'join' | 'relative'>;
}

/**
 * Finds something that lay beside somebody's files for a time. When their folder got another name, it has
 * gone along. Gives where it lies now, and undefined where it is nowhere near.
 */
export async function findWithItsFolder(
  path: string,
  { exists, foldersIn, atOnce, paths = posix }: LookingAround,
): Promise<string | undefined> {
  if (await exists(path)) return path;
  let gone = paths.dirname(path);
  if (await exists(gone)) return undefined;
  let above = paths.dirname(gone);
  while (!(await exists(above))) {
    [gone, above] = [above, paths.dirname(above)];
    // Not even the top is there: a memory stick was pulled out, or a server calls its own root missing.
    if (above === gone) return undefined;
  }
  let found: string | undefined;
  await eachAtOnce(await foldersIn(above), atOnce, async (name) => {
    const moved = paths.join(above, name, paths.relative(gone, path));
    if (found === undefined && (await exists(moved))) found = moved;
  });
  return found;
}
