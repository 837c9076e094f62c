/** How one file of this machine gets its name on a server. */
import { posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SftpTransferError } from '../../common/transfer_error';
import type { FtpCommands } from './commands';
import { listedAs } from './listing';
import { findListed } from './new_file';
import { whileSending } from './on_their_way';
import { FtpRefusal } from './refusals';
import type { FtpLine } from './sessions';
import {
  COPIED_BYTES,
  type Content,
  NameTaken,
  PartRemains,
  type StoreOptions,
  storeFile,
} from './store_file';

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
  const { progress } = options;
  if (progress) progress.fileName = target;
  const before = progress?.bytesOverall ?? 0;
  let isAgain = false;
  let remains: PartRemains | undefined;
  const store = async (commands: FtpCommands) => {
    // Of what a lost connection has carried nobody knows how much has arrived.
    progress?.skip(before - progress.bytesOverall);
    const find = async () => standing?.get(posix.basename(target)) ?? commands.findUnlisted(target);
    const existing = standing || isAgain ? await find() : undefined;
    if (existing && !mayReplace && !remains) {
      // The line may have been lost after the last byte of ours.
      const mayBeOurs = isAgain && (await commands.size(target)) === content.size;
      if (!mayBeOurs) throw new NameTaken(target);
    }
    isAgain = true;
    const isLong = existing && content.size > COPIED_BYTES;
    const beforeChange = isLong && (() => requireSame(commands, target, existing, content.size));
    await storeFile(commands, target, content, existing, {
      ...options,
      ...(beforeChange && { beforeChange }),
    }).catch((error) => {
      if (error instanceof PartRemains) remains = error;
      throw error;
    });
  };
  try {
    await whileSending(target, () => line.inTurn(store));
  } catch (error) {
    // Another connection may have removed what the lost one had left.
    const isThere = () => line.inTurn((commands) => commands.exists(target)).catch(() => true);
    if (remains && (remains === error || (await isThere()))) throw remains;
    await requireFolderOf(line, target, error);
  }
}

/** While a large file was on its way, somebody may have saved another one in the place that it is to take. */
async function requireSame(
  commands: FtpCommands,
  path: string,
  existing: FileInfo,
  /** Of ours, which may stand there since the line was lost. */
  size: number,
): Promise<void> {
  const now = await findListed(commands, path);
  const isSame = !now || !existing.rawModifiedAt || listedAs(now) === listedAs(existing) || now.size === size;
  if (!isSame) throw new SftpTransferError('SFTP_TRANSFER_TARGET_CHANGED');
}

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
