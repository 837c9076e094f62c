import { posix } from 'node:path';
import { type FileInfo, FTPError } from 'basic-ftp';
import { childPath, type FtpCommands, isAccepted } from './commands';
import type { FtpLine } from './sessions';

/** A path that the server doesn't delete. */
export interface KeptPath {
  path: string;
  refusal: FTPError;
}

/**
 * Deletes a folder with all that is in it, but not what links lead to. Each file has a turn of its own, so that other
 * folders open meanwhile.
 */
export class FolderRemoval {
  /** How many files and folders are gone by now. */
  removed = 0;

  constructor(
    private readonly line: FtpLine,
    private readonly signal?: AbortSignal,
  ) {}

  /**
   * A path that the server doesn't delete holds up nothing else, and is given back. A folder that only stays because of
   * such a path isn't.
   */
  async remove(
    path: string,
    /** The real path of the folder above. */
    realAbove?: string,
  ): Promise<KeptPath[]> {
    this.signal?.throwIfAborted();
    const found = await this.line.inTurn((commands) => this.removeAtOnce(commands, path, realAbove));
    if (Array.isArray(found)) return found;
    const kept = await this.empty(path, found.real);
    return kept.length > 0 ? kept : this.try(path, `RMD ${path}`);
  }

  /** Removes a link or an empty folder. Gives the real path of any other one. */
  private async removeAtOnce(
    commands: FtpCommands,
    path: string,
    realAbove: string | undefined,
  ): Promise<KeptPath[] | { real: string | undefined }> {
    // Some servers list a link as the directory that it leads to. `DELE` removes the link, and no directory.
    // On Windows `RMD` removes a link; elsewhere it removes an empty folder.
    for (const command of ['DELE', 'RMD']) {
      if (!(await isAccepted(commands.send(`${command} ${path}`)))) continue;
      this.removed += 1;
      return [];
    }
    const above = realAbove ?? (await commands.realDirectory(posix.dirname(path)));
    const real = await commands.realDirectory(path);
    const isLink =
      above !== undefined && real !== undefined && real !== posix.join(above, posix.basename(path));
    // What is below a link's path belongs to the directory that it leads to, so a link that may not be removed
    // isn't emptied.
    return isLink ? orKept(path, commands.send(`DELE ${path}`)) : { real };
  }

  private async empty(folder: string, real: string | undefined): Promise<KeptPath[]> {
    for (;;) {
      let entries: FileInfo[] = [];
      let isWhole = true;
      const list = async (commands: FtpCommands) => {
        ({ entries, isWhole } = await commands.listing(folder));
      };
      const [refused] = await this.line.inTurn((commands) => orKept(folder, list(commands)));
      if (refused) return [refused];
      const before = this.removed;
      const kept: KeptPath[] = [];
      for (const { name, isDirectory } of entries) {
        this.signal?.throwIfAborted();
        const path = childPath(folder, name);
        kept.push(...(await (isDirectory ? this.remove(path, real) : this.try(path, `DELE ${path}`))));
      }
      // Some servers list the rest of a very large folder only when its first files are gone. What they have kept is
      // listed once more, and may go then.
      if (isWhole || this.removed === before) return kept;
    }
  }

  private async try(path: string, command: string): Promise<KeptPath[]> {
    const kept = await this.line.inTurn((commands) => orKept(path, commands.send(command)));
    if (kept.length === 0) this.removed += 1;
    return kept;
  }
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
