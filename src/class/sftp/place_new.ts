import { posix } from 'node:path';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { withCopyBeside } from '../storage/files_beside';
import { escapePath } from './remote_path';
import { besidePath } from './take_place';
import { removeTree } from './trees';

export interface NewNode {
  from: string;
  to: string;
  attrs: RemoteStats;
  /** Where its folder gives all that is made in it a group of its own. */
  group: number | undefined;
}

/**
 * Gives something that is new in a folder its name. Where the folder is on another disk, or belongs to people whose group
 * this login may not give it, it is made anew there.
 */
export async function placeNew(
  files: RemoteFiles,
  server: OpenServer,
  { from, to, attrs, group }: NewNode,
): Promise<void> {
  // All that is in a folder would need it, too.
  const belongs =
    group === undefined || (attrs.isFile() && (await isAccepted(files.setOwner(from, attrs.uid, group))));
  if (belongs && (await isAccepted(files.rename(from, to)))) return;
  const beside = besidePath(posix.dirname(to));
  const remove = () => removeTree(files, server, beside);
  await withCopyBeside(server.place, beside, remove, async () => {
    const [source, copy] = [from, beside].map(escapePath);
    // Not every system can keep these two and nothing else.
    const keeping = `cp -r --preserve=timestamps,links -- ${source} ${copy} 2>/dev/null`;
    await server.run(`${keeping} || { rm -rf -- ${copy}; cp -r -- ${source} ${copy}; }`);
    await files.rename(beside, to);
  });
}

async function isAccepted(request: Promise<void>): Promise<boolean> {
  try {
    await request;
    return true;
  } catch (error) {
    if (isRefused(error)) return false;
    throw error;
  }
}
