import { posix } from 'node:path';
import { eachAtOnce } from '../../common/each_at_once';

export interface LookingAround {
  exists(path: string): Promise<boolean>;
  /** By their names. */
  foldersIn(path: string): Promise<string[]>;
  /** So many questions. */
  atOnce: number;
  /** How paths are written there. */
  paths?: Pick<typeof posix, 'dirname' | 'join' | 'relative'>;
}

/**
 * What lies beside somebody's files for a time goes along when their folder gets another name. Gives where it lies now, and
 * undefined where it is nowhere near.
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
