import { posix } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { longestCopyMs } from '../../common/longest_copy';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { type PlaceAccess, tidyUp } from '../storage/files_beside';
import { endConnection } from './lost_connection';
import { copyScript } from './take_place';
import { removeCopy } from './trees';

/**
 * A folder in the home of a login, with old texts of files that were changed. It is removed with the last of
 * them.
 */
export const OLD_TEXTS = '.kvagent-backups';

/** After so long without a change nobody is copying into a file any more. */
const STILL_MS = 3000;

/**
 * Removes what earlier connections have left on the server, or brings it to its end. Call this at the
 * beginning of every connection.
 */
export function tidyServer(files: RemoteFiles, server: OpenServer): Promise<void> {
  const access: PlaceAccess = {
    exists: async (path) => (await files.findItself(path)) !== null,
    remove: async (path) => {
      await removeCopy(files, server, path);
      const folder = posix.dirname(path);
      // The folder stays while something else is in it.
      if (posix.basename(folder) === OLD_TEXTS) await files.removeDirectory(folder).catch(() => {});
    },
    rename: (path, newPath) => files.rename(path, newPath),
    finish: (content) => finishCopy(files, server, content),
    end: (connection) => endConnection(server, connection),
  };
  return tidyUp(server.place, access);
}

/**
 * Brings a copy into a file to its end. Gives false when somebody else has changed the file since: the new
 * content then stays beside it.
 */
async function finishCopy(
  files: RemoteFiles,
  server: OpenServer,
  { path, into, size }: { path: string; into: string; size: number },
): Promise<boolean> {
  for (let last = -1; ; await wait(STILL_MS, undefined, { ref: false })) {
    // This name appears with the first step of the copy and goes with the last one.
    const content = await files.findItself(path);
    const target = await files.find(into);
    if (!content) return true;
    if (!target || content.size !== size) return false;
    if ((target.mtime - content.mtime) * 1000 > longestCopyMs(size)) return false;
    if (target.mtime === last) return (await server.runToEnd(copyScript(path, path, into, size))) === 0;
    last = target.mtime;
  }
}
