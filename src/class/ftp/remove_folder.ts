import { posix } from 'node:path';
import { FTPError } from 'basic-ftp';
import { childPath, type FtpCommands, isAccepted } from './commands';

/** A path that the server doesn't delete. */
export interface KeptPath {
  path: string;
  refusal: FTPError;
}

/**
 * Deletes a folder with all that is in it, but not what links lead to. A path that the server doesn't delete
 * holds up nothing else, and is given back. A folder that only stays because of such a path isn't.
 */
export async function removeFolder(
  commands: FtpCommands,
  path: string,
  signal?: AbortSignal,
  /** The real path of the folder above. */
  realAbove?: string,
): Promise<KeptPath[]> {
  // Some servers list a link as the directory that it leads to. `DELE` removes the link, and no directory.
  if (await isAccepted(commands.send(`DELE ${path}`))) return [];
  // On Windows `RMD` removes a link; elsewhere it removes an empty folder.
  if (await isAccepted(commands.send(`RMD ${path}`))) return [];
  const above = realAbove ?? (await commands.realDirectory(posix.dirname(path)));
  const real = await commands.realDirectory(path);
  const isLink =
    above !== undefined && real !== undefined && real !== posix.join(above, posix.basename(path));
  // What is below a link's path belongs to the directory that it leads to, so a link that may not be removed
  // isn't emptied.
  if (isLink) return orKept(path, commands.send(`DELE ${path}`));
  const kept: KeptPath[] = [];
  const emptyIt = async () => {
    for (const { name, isDirectory } of await commands.list(path)) {
      signal?.throwIfAborted();
      const inner = childPath(path, name);
      const removing = isDirectory
        ? removeFolder(commands, inner, signal, real)
        : orKept(inner, commands.send(`DELE ${inner}`));
      kept.push(...(await removing));
    }
  };
  kept.push(...(await orKept(path, emptyIt())));
  return kept.length > 0 ? kept : orKept(path, commands.send(`RMD ${path}`));
}

async function orKept(path: string, removing: Promise<unknown>): Promise<KeptPath[]> {
  try {
    await removing;
    return [];
  } catch (refusal) {
    if (refusal instanceof FTPError) return [{ path, refusal }];
    throw refusal;
  }
}
