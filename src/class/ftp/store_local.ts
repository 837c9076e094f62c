/** How one file of this machine gets its name on a server. */
import { posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { FtpRefusal } from './client';
import type { FtpLine } from './sessions';
import { type Content, type StoreOptions, storeFile } from './store_file';

/** What a server says that lets nobody write there. */
const NOT_TAKEN = [550, 553];

/** What a directory holds, by its names; undefined for one that is new. */
export type Standing = ReadonlyMap<string, FileInfo> | undefined;

interface LocalOptions extends StoreOptions {
  /** Somebody has agreed to replace what has the name. */
  mayReplace?: boolean;
}

export async function storeLocal(
  line: FtpLine,
  content: Content,
  target: string,
  standing: Standing,
  { mayReplace = true, ...options }: LocalOptions,
): Promise<void> {
  if (options.progress) options.progress.fileName = target;
  const storing = line.inTurn(async (commands) => {
    const existing =
      standing && (standing.get(posix.basename(target)) ?? (await commands.findUnlisted(target)));
    if (existing && !mayReplace) throw nameTaken(target);
    await storeFile(commands, target, content, existing, options);
  });
  await storing.catch((error) => requireFolderOf(line, target, error));
}

export const nameTaken = (path: string) => new Refusal(say('NAME_TAKEN', { name: posix.basename(path) }));

/** The server keeps a file as it is, or takes no new one. */
export const isNotTaken = (error: unknown): boolean =>
  error instanceof FtpRefusal && NOT_TAKEN.includes(error.code ?? 0);

/** Somebody has renamed or deleted the folder that things are being sent into. */
export class FolderGone extends Refusal {}

/** After a refusal, which says nothing of that by itself. Fails in any case. */
export async function requireFolderOf(line: FtpLine, path: string, error: unknown): Promise<never> {
  const folder = posix.dirname(path);
  // One that we may not enter is there all the same.
  const isThere = () =>
    line.inTurn(
      async (commands) =>
        (await commands.isDirectory(folder)) || (await commands.exists(folder).catch(() => true)),
    );
  if (isNotTaken(error) && !(await isThere())) throw new FolderGone(say('FTP_FOLDER_GONE', { path: folder }));
  throw error;
}
