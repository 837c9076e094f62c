import { once } from 'node:events';
import { constants, createReadStream } from 'node:fs';
import { access, lstat, readdir, readFile, stat } from 'node:fs/promises';
import { basename, join, posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { systemPath, textOfPath } from '../../common/byte_names';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { nothingChosen } from '../../common/nothing_chosen';
import { say } from '../../common/say';
import { type FtpUploadCheck, FtpUploadSource } from '../../types/ftp_session';
import { requirePath } from '../sftp/remote_path';
import type { NewFiles } from '../storage/files_beside';
import { localMetadata } from '../transfer/tree_stamp';
import { localPieces, watchSource } from '../transfer/watch_source';
import { FtpRefusal } from './client';
import { fromRoot } from './files';
import { type FolderEntry, type FolderTree, readTree } from './folder_tree';
import type { LeftOut } from './left_out';
import { timesIn } from './listing';
import { type MovedItem, type MoveOptions, requireOwnNames } from './moved_item';
import { limitFolder } from './new_file';
import { isSmall, type ReadFile, readAhead } from './read_ahead';
import { type FtpLine, ftpSessions } from './sessions';
import {
  COPIED_BYTES,
  type Content,
  inMemory,
  isStored,
  type OpenFile,
  replaceLink,
  type StoreOptions,
  storeFile,
  whileNoted,
} from './store_file';

/** What is read at once: few large pieces keep a fast line busy. */
const PIECE_BYTES = 1024 * 1024;
/** New files are written down so many at a time: one by one it would take a tenth of the time of sending them. */
const NOTED_AT_ONCE = 1000;
/** What a server says that lets nobody write there. */
const NOT_TAKEN = [550, 553];
const NO_SUCH_DIRECTORY = [450, 550];
/** Of a file that somebody has deleted meanwhile, or keeps from us. */
const UNREADABLE = ['ENOENT', 'EACCES', 'EPERM'];

/** What the whole upload has sent so far, by paths without their case. */
type Sent = Map<string, string>;

interface FolderOptions extends MoveOptions {
  leftOut: LeftOut;
  sentPaths: Sent;
  order: {
    /** Of each file, by its path: so many bytes of others go before it. */
    starts: Map<string, number>;
    /** So many have arrived in an earlier attempt. */
    arrivedBefore: number;
  };
}

interface LocalEntry extends FolderEntry {
  /** In milliseconds since 1970. */
  changed: number;
}

/** Asks for what to upload, and says which names are taken there. */
export async function chooseUpload(
  ftpId: string,
  remoteDir: string,
  source: number,
): Promise<FtpUploadCheck> {
  ftpSessions().get(ftpId);
  requirePath(remoteDir, say('REMOTE_PATH_MISSING'));
  const folders = source !== FtpUploadSource.files;
  const title = folders ? say('CHOOSE_UPLOAD_FOLDER') : say('CHOOSE_UPLOAD_FILE');
  const paths = await requireHandle('shell').chooseFiles({ title, folders, several: true });
  if (paths.length === 0) throw nothingChosen();
  return checkUpload(ftpId, remoteDir, paths);
}

export async function checkUpload(
  ftpId: string,
  remoteDir: string,
  paths: string[],
): Promise<FtpUploadCheck> {
  const session = ftpSessions().get(ftpId);
  requirePath(remoteDir, say('REMOTE_PATH_MISSING'));
  requirePaths(paths);
  const taken = await namesIn(session, fromRoot(remoteDir));
  const conflicts = [];
  for (const localPath of paths) {
    const name = basename(localPath);
    const local = await stat(systemPath(localPath)).catch(() => undefined);
    const unlisted = () =>
      session.inTurn((commands) => commands.findUnlisted(posix.join(fromRoot(remoteDir), name)));
    const found = taken.get(name) ?? (local && (await unlisted()));
    // What has the name but is of another kind stands in the way, and is not replaced.
    const isAlike = found?.isSymbolicLink || found?.isDirectory === local?.isDirectory();
    const conflict = Boolean(local && found && isAlike);
    conflicts.push({ remotePath: posix.join(remoteDir, name), localPath, conflict });
  }
  return { remoteDir, inConflict: conflicts.some(({ conflict }) => conflict), conflicts };
}

/** What all that was asked for at once shares. */
export interface UploadBatch {
  /** What the directory held before. */
  taken: () => Promise<Map<string, FileInfo>>;
  sentPaths: Sent;
  /** Somebody has agreed to replace what has the name. */
  mayReplace: boolean;
}

export function uploadItem(
  session: FtpLine,
  path: string,
  target: string,
  { taken, sentPaths, mayReplace }: UploadBatch,
): MovedItem {
  const name = posix.basename(target);
  const requireFree = (isFree: boolean) => {
    if (!isFree && !mayReplace) throw new Refusal(say('NAME_TAKEN', { name }));
  };
  return {
    name,
    async prepare(signal, leftOut, attempt) {
      const found = await stat(systemPath(path)).catch(() => undefined);
      if (!found) return say('LOCAL_PATH_GONE');
      if (found.isFile()) {
        const standing = await taken();
        const move = async (options: MoveOptions) => {
          if (await replacesSent(session, target, sentPaths)) return leftOut.add('FTP_NAMES_ALIKE', path);
          const { keepPart } = options.attempt;
          const onOpenToOthers = () => leftOut.add('FTP_OPEN_TO_OTHERS', path);
          const how = { ...options, keepPart, requireFree, onOpenToOthers };
          await storeLocal(session, await contentOf(path), target, standing, how);
        };
        return { isDirectory: false, totalBytes: found.size, move };
      }
      if (!found.isDirectory()) return say('LOCAL_KIND_UNSUPPORTED');
      let newest = found.ctimeMs;
      const list = async (folder: string) => {
        const entries = await listLocal(folder);
        newest = Math.max(newest, ...entries.map(({ changed }) => changed));
        return entries.filter((entry) => attempt.isChosen(entry.path));
      };
      const top = { path, rights: found.mode & ORDINARY_RIGHTS };
      const folder = await readTree(top, signal, leftOut, { list, reasonIn });
      // Where anything has changed since, nobody knows what lay before how many bytes.
      const isSame = attempt.earlier !== undefined && newest < attempt.earlier.since;
      const order = { starts: startsOf(folder), arrivedBefore: isSame ? attempt.arrivedBefore : 0 };
      return {
        isDirectory: true,
        totalBytes: folder.bytes,
        async move(options) {
          if (!mayReplace) requireFree(!(await session.inTurn((commands) => commands.isDirectory(target))));
          await storeFolder(session, folder, target, { ...options, leftOut, sentPaths, order });
        },
      };
    },
  };
}

/** How many bytes go before each file of a folder. */
function startsOf(tree: FolderTree, starts = new Map<string, number>(), before = 0): Map<string, number> {
  let start = before;
  for (const { path, size } of tree.files) {
    starts.set(path, start);
    start += size;
  }
  for (const folder of tree.folders) {
    startsOf(folder, starts, start);
    start += folder.bytes;
  }
  return starts;
}

const reasonIn = (error: unknown) =>
  UNREADABLE.includes((error as NodeJS.ErrnoException).code ?? '') ? 'LOCAL_FILES_UNREADABLE' : undefined;

/** In the same order each time. */
async function listLocal(path: string): Promise<LocalEntry[]> {
  const entries = await readdir(systemPath(path), { withFileTypes: true, encoding: 'buffer' });
  const found = await Promise.all(
    entries.map(async (entry) => {
      const inner = join(path, textOfPath(entry.name));
      const isFile = entry.isFile();
      const { size, mode, ctimeMs: changed } = await lstat(systemPath(inner));
      const rights = mode & ORDINARY_RIGHTS;
      const isDirectory = entry.isDirectory();
      return { path: inner, rights, size: isFile ? size : 0, changed, isFile, isDirectory };
    }),
  );
  return found.sort((one, other) => (one.path < other.path ? -1 : 1));
}

async function storeFolder(
  session: FtpLine,
  { path: source, rights, files: all, folders }: FolderTree,
  target: string,
  options: FolderOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const { leftOut, sentPaths, attempt, order } = options;
  if (await replacesSent(session, target, sentPaths)) return leftOut.add('FTP_NAMES_ALIKE', source);
  const make = session.inTurn(async (commands) => {
    const isMade = await commands.makeDirectory(target, false);
    if (isMade && rights !== undefined) await limitFolder(commands, target, rights);
    return isMade;
  });
  const isNew = await make.catch((error) => requireFolderOf(session, target, error));
  const taken = isNew ? undefined : await namesIn(session, target);
  // What it leads to is no part of the folder that the person has agreed to change.
  const link = folders.find(({ path }) => taken?.get(basename(path))?.isSymbolicLink);
  if (link) throw new Refusal(say('FTP_PATH_IS_LINK', { path: posix.join(target, basename(link.path)) }));
  const { until } = attempt.earlier ?? { until: 0 };
  const timeOf =
    taken &&
    order.arrivedBefore > 0 &&
    (await session.inTurn((commands) => timesIn(commands, target, [...taken.values()])));
  const startOf = (path: string) => order.starts.get(path) ?? 0;
  const files = all.filter(({ path, size }) => {
    const standing = taken?.get(basename(path));
    const hasArrived = startOf(path) + size <= order.arrivedBefore && standing?.isFile;
    // Somebody may have put another one there since.
    if (!hasArrived || standing.size !== size || !timeOf || timeOf(standing) > until) return true;
    sentPaths.set(alike(posix.join(target, basename(path))), posix.join(target, basename(path)));
    options.progress?.skip(size);
    return false;
  });
  const sent = new Map<string, number>();
  let takesNone = false;
  /** A file that the server keeps as it is, or a folder that takes no new ones, holds up nothing else. */
  const refused = (error: unknown, path: string) => {
    if (!(error instanceof FtpRefusal) || !NOT_TAKEN.includes(error.code ?? 0)) throw error;
    takesNone ||= !taken?.has(basename(path));
    leftOut.add('FTP_FILES_NOT_TAKEN', path);
  };
  const store = async ({ path, rights, bytes }: ReadFile) => {
    const name = basename(path);
    const file = posix.join(target, name);
    if (await replacesSent(session, file, sentPaths)) return leftOut.add('FTP_NAMES_ALIKE', path);
    const content = bytes ? inMemory(bytes, path, rights) : await contentOf(path).catch(unreadable);
    if (!content) return leftOut.add('LOCAL_FILES_UNREADABLE', path);
    if (takesNone && !taken?.has(name)) return leftOut.add('FTP_FILES_NOT_TAKEN', path);
    attempt.sending(startOf(path), content.size);
    const onOpenToOthers = () => leftOut.add('FTP_OPEN_TO_OTHERS', path);
    if (taken?.get(name)?.isSymbolicLink) {
      const how = { ...options, onOpenToOthers };
      await session.inTurn((commands) => replaceLink(commands, file, content, how));
      return;
    }
    const isComparedLater = bytes !== undefined;
    const isNoted = isComparedLater && isNew;
    const keepPart = bytes ? undefined : attempt.keepPart;
    const how = { ...options, isComparedLater, isNoted, keepPart, onOpenToOthers };
    sent.set(name, await storeLocal(session, content, file, taken, how));
  };
  for (let start = 0; start < files.length; start += NOTED_AT_ONCE) {
    const some = files.slice(start, start + NOTED_AT_ONCE);
    const storeSome = async () => {
      for await (const file of readAhead(some)) await store(file).catch((error) => refused(error, file.path));
    };
    // Beside files of others only what is surely new may be noted, which its turn tells.
    await (isNew ? whileNoted(session.place, smallFiles(source, target, some), storeSome) : storeSome());
  }
  if (files.length > 0) await requireAllStored(session, target, sent);
  for (const folder of folders) {
    const inner = posix.join(target, basename(folder.path));
    await storeFolder(session, folder, inner, options).catch((error) => refused(error, folder.path));
  }
}

const smallFiles = (source: string, target: string, files: FolderTree['files']): NewFiles => ({
  ...{ kind: 'new files', path: target, source },
  files: files.filter(isSmall).map(({ path, size }) => ({ name: basename(path), size })),
});

/** One list for all of them: to ask about each would take as long as to send a small one. */
async function requireAllStored(
  session: FtpLine,
  directory: string,
  sent: Map<string, number>,
): Promise<void> {
  const stored = await namesIn(session, directory);
  for (const [name, bytes] of sent) {
    // What no list shows is asked for by its name.
    const isWhole = (stored.get(name)?.size ?? -1) >= bytes;
    if (!isWhole) await requireStored(session, posix.join(directory, name), bytes);
  }
}

async function requireStored(session: FtpLine, path: string, sent: number): Promise<void> {
  if (await session.inTurn((commands) => isStored(commands, path, sent))) return;
  throw new Refusal(say('FTP_PARTLY_WRITTEN', { path }));
}

/** `standing` is what the directory holds, undefined where it is new. Gives how many bytes were sent. */
async function storeLocal(
  session: FtpLine,
  content: Content,
  target: string,
  standing: Map<string, FileInfo> | undefined,
  options: StoreOptions & { requireFree?: (isFree: boolean) => void },
): Promise<number> {
  if (options.progress) options.progress.fileName = target;
  const storing = session.inTurn(async (commands) => {
    const existing =
      standing && (standing.get(posix.basename(target)) ?? (await commands.findUnlisted(target)));
    options.requireFree?.(!existing);
    await storeFile(commands, target, content, existing, options);
  });
  await storing.catch((error) => requireFolderOf(session, target, error));
  return content.size;
}

/** Somebody has renamed or deleted the folder that things are being sent into. */
export class FolderGone extends Refusal {}

/** After a refusal, which says nothing of that by itself. Fails in any case. */
async function requireFolderOf(session: FtpLine, path: string, error: unknown): Promise<never> {
  const folder = posix.dirname(path);
  const mayBeGone = error instanceof FtpRefusal && NOT_TAKEN.includes(error.code ?? 0);
  if (mayBeGone && !(await session.inTurn((commands) => commands.isDirectory(folder))))
    throw new FolderGone(say('FTP_FOLDER_GONE', { path: folder }));
  throw error;
}

function unreadable(error: NodeJS.ErrnoException): undefined {
  if (!UNREADABLE.includes(error.code ?? '')) throw error;
}

async function contentOf(path: string): Promise<Content> {
  const { size, mode, mtimeMs, ino } = await stat(systemPath(path));
  const rights = mode & ORDINARY_RIGHTS;
  await access(systemPath(path), constants.R_OK);
  if (size <= COPIED_BYTES) return inMemory(await readFile(systemPath(path)), path, rights);
  const version = JSON.stringify([size, mtimeMs, ino]);
  return { size, rights, file: path, version, read: (offset) => openLocal(path, offset, size) };
}

/** What is added to it from now on, as to a log, is no part of what is sent. */
async function openLocal(path: string, start: number, size: number): Promise<OpenFile> {
  const look = async () => localMetadata(await stat(systemPath(path)));
  // Nothing of what has arrived comes back, so that only a file that has grown may have changed.
  const hasGrown = async () => (await stat(systemPath(path))).size > size;
  const watching = await watchSource(look, localPieces(path), size, hasGrown);
  // All of it may have arrived, and only the answer to that was lost.
  const range = start < size ? { start, end: size - 1 } : { start: size, end: size };
  const stream = createReadStream(systemPath(path), { highWaterMark: PIECE_BYTES, ...range });
  await once(stream, 'open');
  const requireUnchanged = () =>
    watching(path).catch(() => {
      throw new Refusal(say('LOCAL_CHANGED_DURING_UPLOAD', { path }));
    });
  return Object.assign(stream, { requireUnchanged });
}

const alike = (path: string) => path.normalize().toLowerCase();

/**
 * Servers on Windows take "Config.php" for "config.php", which a folder here can hold both: the second would replace the
 * first.
 */
async function replacesSent(session: FtpLine, path: string, sentPaths: Sent): Promise<boolean> {
  const earlier = sentPaths.get(alike(path));
  sentPaths.set(alike(path), path);
  if (earlier === undefined || earlier === path) return false;
  if ((await namesIn(session, posix.dirname(path))).has(posix.basename(path))) return false;
  return session.inTurn(async (commands) => (await commands.findUnlisted(path)) !== undefined);
}

/** What a directory holds; nothing where there is none yet. */
export async function namesIn(session: FtpLine, directory: string): Promise<Map<string, FileInfo>> {
  try {
    const entries = await session.inTurn((commands) => commands.list(directory));
    return new Map(entries.map((entry) => [entry.name, entry]));
  } catch (error) {
    if (error instanceof FtpRefusal && NO_SUCH_DIRECTORY.includes(error.code ?? 0)) return new Map();
    throw error;
  }
}

export function requirePaths(paths: unknown): void {
  if (!Array.isArray(paths) || paths.length === 0) throw new Refusal(say('CHOOSE_A_FILE'));
  requireOwnNames(paths.map((path) => basename(path)));
}
