/** What the page can do with the files of a session. */
import { posix } from 'node:path';
import { FTPError } from 'basic-ftp';
import { CodedError, messageOf, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { tellFailure } from '../../common/tell_failure';
import type { FtpEntry, FtpText } from '../../types/ftp_session';
import { PARTLY_DONE } from '../../types/service_result';
import type { TextEncoding } from '../../types/text_encoding';
import { requirePath } from '../remote_path';
import { decodeText, encodeText } from '../storage/encoded_text';
import { copiesIn } from '../storage/files_beside';
import { changedText, goneText, requireLoaded } from '../storage/loaded_text';
import { followOnServer } from '../storage/server_drafts';
import type { FtpCommands } from './commands';
import { FolderRemoval, type KeptPath } from './folder_removal';
import { listEntries } from './listing';
import { findListed } from './new_file';
import { toRefusal } from './refusals';
import { sayPaths } from './say_paths';
import { ftpSessions } from './sessions';
import { inMemory, NameTaken, storeFile } from './store_file';

/** The size of the largest file that is opened, since all of it is held in memory. */
const MAX_BYTES = 4 * 1024 * 1024;

const PICTURES: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
};

/** Makes a path of the page absolute: the page counts from the root, whatever the login directory is. */
export const fromRoot = (path: string) => (path.startsWith('/') ? path : `/${path}`);

/** Lists a folder without the copies that lie there only while a transfer needs them. */
export async function listFtp(ftpId: string, path: string): Promise<FtpEntry[]> {
  const session = ftpSessions().get(ftpId);
  const folder = path && fromRoot(path);
  const where = folder || (await session.home);
  // A copy may come or go while the folder is being listed, so that they are looked up before and after.
  const before = copiesIn(session.place, where);
  const entries = await listEntries(session.forReading, folder);
  const copies = [...before, ...copiesIn(session.place, where)];
  return copies.length > 0 ? entries.filter(({ name }) => !copies.includes(name)) : entries;
}

export async function readFtpText(ftpId: string, path: string, chosen?: TextEncoding): Promise<FtpText> {
  const { text, encoding, readOnly } = await decodeText(await readWhole(ftpId, path), chosen);
  return {
    content: text,
    ...(encoding !== 'utf-8' && { encoding }),
    ...(readOnly && { readOnly }),
  };
}

export async function previewFtpImage(ftpId: string, path: string): Promise<{ base64: string }> {
  const bytes = await readWhole(ftpId, path);
  const type = PICTURES[posix.extname(path).toLowerCase()] ?? 'application/octet-stream';
  return { base64: `data:${type};base64,${bytes.toString('base64')}` };
}

function readWhole(ftpId: string, path: string): Promise<Buffer> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('OPEN_PATH_MISSING'));
  return session.inTurn((commands) => commands.read(fromRoot(path), MAX_BYTES, say('TOO_LARGE_TO_OPEN')));
}

/** Saves a text. Where `loaded` texts are given, the file must still hold one of them. */
export async function writeFtpText(
  ftpId: string,
  path: string,
  text: string,
  loaded?: string[],
  encoding?: TextEncoding,
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('SAVE_PATH_MISSING'));
  const target = fromRoot(path);
  await session.inTurn(async (commands) => {
    const content = await encodeText(text, encoding);
    const told = await commands.look(target);
    const existing = told ?? (await findListed(commands, target)) ?? (await commands.findUnlisted(target));
    if (loaded && !existing) throw goneText();
    if (loaded && told && told.size > MAX_BYTES) throw changedText();
    const beforeChange = async (meanwhile?: () => Promise<void>) => {
      if (!loaded) return;
      const size = told?.size ?? (await commands.size(target));
      if (size > MAX_BYTES) throw changedText();
      const current = await commands.read(target, MAX_BYTES, say('TOO_LARGE_TO_OPEN'), 0, {
        size,
        meanwhile,
      });
      await requireLoaded(current, loaded, encoding);
    };
    const options = { beforeChange, ...(told && { text: content }) };
    await storeFile(commands, target, inMemory(content), existing, options);
  });
}

export async function createFtpFile(
  ftpId: string,
  path: string,
  text: string,
  encoding?: TextEncoding,
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('PATH_MISSING'));
  const target = fromRoot(path);
  await session.inTurn(async (commands) => {
    const content = await encodeText(text, encoding);
    if (await commands.exists(target)) throw new NameTaken(target);
    await storeFile(commands, target, inMemory(content), undefined);
  });
}

export async function createFtpDirectory(ftpId: string, path: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('PATH_MISSING'));
  await session.inTurn((commands) => commands.makeDirectory(fromRoot(path)));
}

/**
 * Deletes a file or a folder. When the signal ends this, the rest of the folder stays, and the failure says so if a part
 * of it is gone.
 */
export async function deleteFtp(
  ftpId: string,
  path: string,
  isDir: boolean,
  signal?: AbortSignal,
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('PATH_MISSING'));
  const target = fromRoot(path);
  if (!isDir) {
    const remove = async (commands: FtpCommands) => {
      signal?.throwIfAborted();
      await commands.send(`DELE ${target}`);
    };
    return named(say('FTP_FILE_NOT_DELETED'), () => session.inTurn(remove));
  }
  const removal = new FolderRemoval(session, signal);
  await named(say('FTP_FOLDER_NOT_DELETED'), async () => {
    const kept = await removal.remove(target).catch((error) => {
      if (removal.removed === 0) throw error;
      const reason = tellFailure(error);
      throw new CodedError(`${say('FTP_FOLDER_PARTLY_DELETED')}: ${reason}`, PARTLY_DONE, { cause: error });
    });
    requireAllGone(target, kept);
  });
}

function requireAllGone(folder: string, kept: KeptPath[]): void {
  const [first] = kept;
  if (first?.path === folder) throw toRefusal(first.refusal);
  if (first) throw new Refusal(say('FTP_REST_DELETED', { paths: sayPaths(kept.map(({ path }) => path)) }));
}

/**
 * Gives something another name. The name must be free: many servers would replace what has it, and report
 * success.
 */
export async function renameFtp(ftpId: string, oldPath: string, newPath: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(oldPath, say('OLD_PATH_MISSING'));
  requirePath(newPath, say('NEW_PATH_MISSING'));
  const [source, target] = [fromRoot(oldPath), fromRoot(newPath)];
  // On a server that ignores case, the new name may lead to the file itself.
  const isSameName = source.toLowerCase() === target.toLowerCase();
  await named(say('FTP_NOT_RENAMED'), () =>
    session.inTurn(async (commands) => {
      const isTaken = isSameName ? await commands.find(target) : await commands.exists(target);
      if (isTaken) throw new NameTaken(target);
      await commands.rename(source, target).catch(async (error) => {
        const isRefused = error instanceof FTPError;
        if (isRefused && !(await commands.isDirectory(posix.dirname(target))))
          throw new Refusal(say('TARGET_FOLDER_GONE'));
        throw error;
      });
    }),
  );
  await followOnServer(session.place, source, target);
}

/** Fails unless files can be moved into what is at a path, itself or through a link. */
export async function requireFtpFolder(ftpId: string, path: string): Promise<void> {
  const target = fromRoot(path);
  await ftpSessions()
    .get(ftpId)
    .inTurn(async (commands) => {
      if (await commands.isDirectory(target)) return;
      throw new Refusal(say((await commands.exists(target)) ? 'TARGET_NO_FOLDER' : 'TARGET_FOLDER_GONE'));
    });
}

export async function changeFtpMode(ftpId: string, path: string, mode: string): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(path, say('PATH_MISSING'));
  await named(say('FTP_RIGHTS_NOT_CHANGED'), () =>
    session.inTurn((commands) => commands.send(`SITE CHMOD ${mode} ${fromRoot(path)}`)),
  );
}

async function named(failure: string, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    throw error instanceof Refusal ? new Refusal(`${failure}: ${messageOf(error)}`) : error;
  }
}
