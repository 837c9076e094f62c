import { posix } from 'node:path';
import { escapePath } from '../remote_path';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { withCopyBeside } from '../storage/files_beside';
import { besidePath } from './take_place';
import { copyAnew, copyWhole, removeTree } from './trees';

export interface NewNode {
  from: string;
  to: string;
  attrs: RemoteStats;
  /** Set where the folder gives everything in it a group of its own. */
  group: number | undefined;
}

/**
 * Gives something that is new in a folder its name. Where the folder is on another disk, or has a group that
 * this login may not give, a copy is made there.
 */
export async function placeNew(
  files: RemoteFiles,
  server: OpenServer,
  { from, to, attrs, group }: NewNode,
): Promise<void> {
  const giveGroup = (gid: number) =>
    attrs.isFile()
      ? isAccepted(files.setOwner(from, attrs.uid, gid))
      : server.run(withGroup(from, gid)).then(
          () => true,
          () => false,
        );
  const belongs = group === undefined || (await giveGroup(group));
  if (belongs && (await isAccepted(files.rename(from, to)))) return;
  const beside = besidePath(posix.dirname(to));
  const remove = () => removeTree(files, server, beside);
  await withCopyBeside(server.place, beside, remove, async () => {
    await server.run(belongs ? copyWhole(from, beside) : copyAnew(from, beside));
    await files.rename(beside, to);
  });
}

/** Everything in a folder needs the group, too, and its folders must pass it on. */
const withGroup = (path: string, gid: number) =>
  `chgrp -Rh ${gid} ${escapePath(path)} && find ${escapePath(path)} -type d -exec chmod g+s {} +`;

async function isAccepted(request: Promise<void>): Promise<boolean> {
  try {
    await request;
    return true;
  } catch (error) {
    if (isRefused(error)) return false;
    throw error;
  }
}
