/** Sends one file of this machine, and gives it its name on the server. */
import { posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { TransferError } from '../../../common/transfer_error';
import type { FtpCommands } from '../../ftp/commands';
import { listedAs } from '../../ftp/listing';
import { findListed, isChangedSince } from '../../ftp/new_file';
import { whileSending } from '../../ftp/on_their_way';
import { FtpRefusal } from '../../ftp/refusals';
import type { FtpLine } from '../../ftp/sessions';
import {
  COPIED_BYTES,
  type Content,
  NameTaken,
  PartRemains,
  type StoreOptions,
  storeFile,
} from '../../ftp/store_file';

/** The replies to an upload into a place where this login may not write. */
const NOT_TAKEN = [550, 553];

/**
 * The entries of a directory on the server, by their names. Undefined for a directory that this upload has
 * made.
 */
export type TakenNames = ReadonlyMap<string, FileInfo> | undefined;

interface LocalOptions extends StoreOptions {
  /** The person has agreed to replace a file that has the name. */
  mayReplace?: boolean;
  /** A file on the server that was changed after this time stays. */
  begunAt?: number;
}

export async function storeLocal(
  line: FtpLine,
  content: Content,
  target: string,
  standing: TakenNames,
  { mayReplace = true, begunAt, ...options }: LocalOptions,
): Promise<void> {
  const { progress } = options;
  if (progress) progress.fileName = target;
  const before = progress?.bytesOverall ?? 0;
  let isAgain = false;
  let remains: PartRemains | undefined;
  const store = async (commands: FtpCommands) => {
    // After a lost connection the file is sent anew, since nobody knows how much has arrived.
    progress?.skip(before - progress.bytesOverall);
    const find = async () => standing?.get(posix.basename(target)) ?? commands.findUnlisted(target);
    const existing = standing || isAgain ? await find() : undefined;
    if (existing && !mayReplace && !remains) {
      // If the connection was lost after the last byte, this is the file that was just sent.
      const mayBeOurs = isAgain && (await commands.size(target)) === content.size;
      if (!mayBeOurs) throw new NameTaken(target);
    }
    // A file that an earlier connection has brought needs no such look.
    const meanwhile =
      isAgain || begunAt === undefined ? undefined : () => requireOld(commands, target, begunAt);
    isAgain = true;
    const isLong = existing && content.size > COPIED_BYTES;
    const beforeChange = isLong && (() => requireSame(commands, target, existing, content.size));
    await storeFile(commands, target, content, existing, {
      ...options,
      meanwhile,
      ...(beforeChange && { beforeChange }),
    }).catch((error) => {
      if (error instanceof PartRemains) remains = error;
      throw error;
    });
  };
  try {
    await whileSending(target, () => line.inTurn(store));
  } catch (error) {
    // The next connection may have removed the part that the lost one had left.
    const isThere = () => line.inTurn((commands) => commands.exists(target)).catch(() => true);
    if (remains && (remains === error || (await isThere()))) throw remains;
    await requireFolderOf(line, target, error);
  }
}

/** Fails if somebody has changed the file, or put it there, since a time. */
async function requireOld(commands: FtpCommands, path: string, time: number): Promise<void> {
  if (await isChangedSince(commands, path, time)) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
}

/** Fails if the file that a large one is to replace was changed while the new one was on its way. */
async function requireSame(
  commands: FtpCommands,
  path: string,
  existing: FileInfo,
  /** The size of the new file. It may already be there, if the connection was lost after that. */
  size: number,
): Promise<void> {
  const now = await findListed(commands, path);
  const isSame = !now || !existing.rawModifiedAt || listedAs(now) === listedAs(existing) || now.size === size;
  if (!isSame) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
}

/** Tells whether an upload has failed because nobody may write there. */
export const isNotTaken = (error: unknown): boolean =>
  error instanceof FtpRefusal && NOT_TAKEN.includes(error.code ?? 0);

/** Somebody has renamed or deleted the folder into which files are being sent. */
export class FolderGone extends Refusal {}

/**
 * Finds out after a refused upload whether the folder has gone, which the refusal itself doesn't say. Fails
 * in any case, with that reason or with the `error`.
 */
export async function requireFolderOf(line: FtpLine, path: string, error: unknown): Promise<never> {
  const folder = posix.dirname(path);
  // A folder that this login may not enter is there all the same.
  const isThere = () =>
    line.inTurn(
      async (commands) =>
        (await commands.isDirectory(folder)) || (await commands.exists(folder).catch(() => true)),
    );
  if (isNotTaken(error) && !(await isThere())) throw new FolderGone(say('FTP_FOLDER_GONE', { path: folder }));
  throw error;
}
