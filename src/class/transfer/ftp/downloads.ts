import { once } from 'node:events';
import { constants, createWriteStream, fdatasync, type Stats, type WriteStream } from 'node:fs';
import { access, chmod, lstat, mkdir, readdir, stat, utimes } from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
import { isSafePathName } from 'basic-ftp/dist/safePathNames.js';
import { newBesideName } from '../../../common/beside_name';
import { systemPath, textOfPath } from '../../../common/byte_names';
import { requireHandle } from '../../../common/common';
import { eachAtOnce } from '../../../common/each_at_once';
import { Refusal } from '../../../common/errors';
import { FETCHED_RIGHTS, OWNER_FILLS, OWNER_FILLS_FOLDER } from '../../../common/file_rights';
import { nothingChosen } from '../../../common/nothing_chosen';
import { say } from '../../../common/say';
import { isTargetChanged, TransferError } from '../../../common/transfer_error';
import { localMetadata } from '../../../local/tree_stamp';
import { type FtpDownloadCheck, FtpFileType, type FtpRemoteItem } from '../../../types/ftp_session';
import { childPath, type FtpCommands } from '../../ftp/commands';
import { changedAt, timesIn } from '../../ftp/listing';
import { findListed, rightsOf } from '../../ftp/new_file';
import { FtpRefusal } from '../../ftp/refusals';
import { type FtpLine, ftpSessions } from '../../ftp/sessions';
import { COPIED_BYTES, NameTaken } from '../../ftp/store_file';
import { FILES_AT_ONCE } from '../../ftp/transfer_lines';
import { THIS_MACHINE } from '../../place';
import { CopyBeside, type KeptPart } from '../../storage/kept_part';
import { putHere } from '../../storage/put_here';
import { removeBesideHere } from '../../storage/remove_beside_here';
import { AlikeNames, withoutCase } from './alike_names';
import { type FolderEntry, type FolderTree, type FoundFile, readTree } from './folder_tree';
import {
  type Agreement,
  type Attempt,
  type MovedItem,
  type MoveOptions,
  requireOwnNames,
} from './moved_item';
import type { SkippedFiles } from './skipped_files';

/**
 * So much of a file is written to the disk at once, since a disk takes few large pieces faster than many
 * small ones.
 */
const PIECE_BYTES = 1024 * 1024;
const NOTE_EVERY_MS = 1000;
/** Up to this size a file isn't watched for changes while it is fetched, since that takes so little time. */
const SMALL_BYTES = 256 * 1024;
/** The errors of disks for a name that they can't hold. Some say that there is no such file. */
const REFUSED_NAME = ['EINVAL', 'EILSEQ', 'ENAMETOOLONG', 'ENOENT'];

/** The reply to a request for a file that this login may not read. */
const NO_ACCESS = 550;

/** The paths that the download has filled here so far. The key is the same path without its case. */
type Made = Map<string, string>;

interface FetchOptions extends MoveOptions {
  made: Made;
  skipped: SkippedFiles;
}

/** Asks for the folder to download to, and tells which names are taken there. */
export async function chooseDownload(ftpId: string, remotes: FtpRemoteItem[]): Promise<FtpDownloadCheck> {
  ftpSessions().get(ftpId);
  requireItems(remotes);
  const [localDir] = await requireHandle('shell').chooseFiles({
    title: say('CHOOSE_DOWNLOAD_FOLDER'),
    folders: true,
  });
  if (localDir === undefined) throw nothingChosen();
  const conflicts = [];
  for (const { path, type } of remotes) {
    const found = await findItself(join(localDir, posix.basename(path)));
    conflicts.push({ path, type, conflict: found !== undefined, standing: found && versionOf(found) });
  }
  return { localDir, inConflict: conflicts.some(({ conflict }) => conflict), conflicts };
}

/** What all files and folders of one download share. */
export interface DownloadBatch extends Agreement {
  made: Made;
}

const versionOf = (found: Stats) => JSON.stringify(localMetadata(found));

export function downloadItem(
  session: FtpLine,
  { path, type }: FtpRemoteItem,
  localDir: string,
  { made, mayReplace, agreedOn }: DownloadBatch,
): MovedItem {
  return {
    name: posix.basename(path),
    async prepare(signal, skipped, attempt) {
      const own = { made, skipped };
      const target = await localPathOf(path, localDir, own);
      if (target === undefined) return skipped.told;
      const requireFree = async () => {
        const found = await findItself(target);
        if (found && !mayReplace) throw new NameTaken(path);
        if (found && agreedOn && versionOf(found) !== agreedOn)
          throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
      };
      // A hidden file isn't listed, and gets the rights that this machine gives every new one.
      const listed = await session.inTurn((commands) => findListed(commands, path));
      const rights = listed && rightsOf(listed);
      if (type === FtpFileType.file) {
        const totalBytes = await session.inTurn((commands) => commands.size(path));
        return {
          isDirectory: false,
          totalBytes,
          async move(options) {
            await requireFree();
            // Asked ahead: a line that is lost once the file is here would make the whole transfer fail.
            const changed = await session.inTurn((commands) => changedAt(commands, path));
            await fetchFile(session, { path, rights, size: totalBytes }, target, { ...options, ...own });
            await keepTime(target, changed);
          },
        };
      }
      if (type !== FtpFileType.directory) return say('FTP_KIND_UNSUPPORTED');
      const list = async (directory: string) =>
        (await listRemote(session, directory, skipped)).filter((entry) => attempt.isChosen(entry.path));
      const { memory } = attempt;
      const folder = await readTree({ path, rights }, signal, skipped, { list, reasonIn, memory });
      await requireFree();
      return {
        isDirectory: true,
        totalBytes: folder.bytes,
        move: (options) => fetchFolder(session, folder, target, { ...options, ...own }),
      };
    },
  };
}

const isClosed = (error: unknown) => error instanceof FtpRefusal && error.code === NO_ACCESS;
const reasonIn = (error: unknown) => (isClosed(error) ? 'FTP_FILES_REFUSED' : undefined);

async function listRemote(session: FtpLine, path: string, skipped: SkippedFiles): Promise<FolderEntry[]> {
  return session.inTurn(async (commands) => {
    const { entries, isWhole } = await commands.listing(path);
    if (!isWhole) skipped.add('FTP_LISTED_IN_PART', path);
    const timeOf = await timesIn(commands, path, entries);
    return entries.map((entry) => {
      const { name, size, isFile, isDirectory } = entry;
      const facts = { rights: rightsOf(entry), size, changed: timeOf(entry), isFile, isDirectory };
      return { path: childPath(path, name), ...facts };
    });
  });
}

async function fetchFolder(
  session: FtpLine,
  { path, rights = 0o777, files, folders }: FolderTree,
  target: string,
  options: FetchOptions,
): Promise<void> {
  const mode = (rights & FETCHED_RIGHTS) | OWNER_FILLS_FOLDER;
  const make = () => mkdir(systemPath(target), { mode }).catch((error) => requireFolder(target, error));
  if (!(await takesName(make, dirname(target)))) return options.skipped.add('LOCAL_NAMES_INVALID', path);
  const fetch = async (file: FoundFile) => {
    const inner = await localPathOf(file.path, target, options);
    if (inner === undefined) return;
    const state = await stateOf(session, file, inner, options.attempt);
    if (state !== 'to fetch') {
      if (state === 'theirs') options.skipped.add('REPLACED_CHANGED', file.path);
      options.progress?.skip(file.size);
      return;
    }
    options.attempt.arrived.delete(file.path);
    try {
      await fetchFile(session, file, inner, { ...options, progress: options.progress?.ofFile() });
    } catch (error) {
      if (isTargetChanged(error)) return options.skipped.add('REPLACED_CHANGED', file.path);
      if (!isClosed(error)) throw error;
      return options.skipped.add('FTP_FILES_REFUSED', file.path);
    }
    // This time tells a retry which version has arrived. If it can't be set, the retry fetches the file once
    // more.
    const { changed } = file;
    await keepTime(inner, changed);
    const here = await findItself(inner);
    if (here) options.attempt.arrived.set(file.path, { changed, size: here.size, modified: here.mtimeMs });
  };
  const alike = new AlikeNames();
  await eachAtOnce(files, FILES_AT_ONCE, (file) => alike.inTurn(file.path, () => fetch(file)));
  for (const folder of folders) {
    const inner = await localPathOf(folder.path, target, options);
    if (inner !== undefined) await fetchFolder(session, folder, inner, options);
  }
}

/** Gives a fetched file the time that it has on the server, where that can be known and isn't still to come. */
async function keepTime(path: string, changed: number): Promise<void> {
  if (changed < Date.now()) await utimes(systemPath(path), changed / 1000, changed / 1000).catch(() => {});
}

/**
 * Tells what to do with a file. One that an earlier attempt has fetched, and somebody has changed since, is
 * theirs and stays.
 */
async function stateOf(
  session: FtpLine,
  { path, size, changed }: FoundFile,
  file: string,
  { earlier, arrived, begunAt }: Attempt,
): Promise<'fetched' | 'theirs' | 'to fetch'> {
  const here = await findItself(file);
  if (!here) return 'to fetch';
  // The time of the content may have come along from elsewhere. `ctimeMs` tells when the file was put here.
  const isNew = here.ctimeMs > begunAt && here.ctimeMs <= Date.now();
  if (!earlier) return isNew ? 'theirs' : 'to fetch';
  const { since, until, asked, seen } = earlier;
  const changedHere = Math.max(here.mtimeMs, here.ctimeMs);
  const fetched = arrived.get(path);
  if (fetched) {
    const isSame = here.isFile() && here.size === fetched.size && here.mtimeMs === fetched.modified;
    if (!isSame) return changedHere > until && here.ctimeMs <= asked ? 'to fetch' : 'theirs';
    if (changed !== fetched.changed) return 'to fetch';
  } else {
    if (isNew) return 'theirs';
    if (here.ctimeMs < since || (changedHere > until && asked > until)) return 'to fetch';
    // The time has to be exactly the one that the server lists, since the server's clock may be far behind.
    const isAlike = here.size === size && Math.floor(here.mtimeMs / 1000) === Math.floor(changed / 1000);
    // An earlier run of the program may have fetched a version that the server no longer has, though not after its end.
    const mayBeOlder = !arrived.isWhole && changed >= since && changedHere <= until;
    if (!here.isFile() || !isAlike) return here.ctimeMs <= seen || mayBeOlder ? 'to fetch' : 'theirs';
    if (arrived.isWhole) return 'to fetch';
  }
  const changedThere = await session.inTurn((commands) => changedAt(commands, path));
  return changedThere < since ? 'fetched' : 'to fetch';
}

/**
 * Fetches one file. The file that it replaces stays as it is until the new one is whole, and then keeps all
 * but its content. A link is replaced itself, and not what it leads to.
 */
async function fetchFile(
  session: FtpLine,
  { path, rights = 0o666, size }: Omit<FoundFile, 'changed'>,
  file: string,
  options: FetchOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  if (options.progress) options.progress.fileName = path;
  const replaced = await findItself(file);
  if (replaced?.isDirectory()) throw new Refusal(say('LOCAL_FOLDER_IN_THE_WAY', { path: file }));
  // A protected file isn't replaced. The system alone would allow it, since that is a change to the file's
  // folder.
  if (replaced?.isFile()) await access(systemPath(file), constants.W_OK);
  // A later attempt can go on with the file only if the server tells when the file was changed: otherwise the
  // rest might come from another version.
  const isLarge = size > COPIED_BYTES;
  const modified = size > SMALL_BYTES && (await session.inTurn((commands) => commands.modifiedAt(path)));
  const part =
    isLarge && modified
      ? options.attempt.keepPart(path, {
          ...{ place: THIS_MACHINE, source: JSON.stringify([size, modified]), remove: removeBesideHere },
          holds: async (beside, bytes) => (await stat(systemPath(beside))).size >= bytes,
        })
      : undefined;
  // A file that replaces another one gets the old rights in the end.
  const own = replaced?.isFile() ? OWNER_FILLS : rights & FETCHED_RIGHTS;
  const mode = own | OWNER_FILLS;
  const copy = part ?? new CopyBeside({ place: THIS_MACHINE, remove: removeBesideHere });
  await copy.hold(join(dirname(file), newBesideName()), async (beside, done) => {
    const { progress } = options;
    const before = progress?.bytesOverall ?? 0;
    let start = done;
    let stream = await openBeside(beside, done > 0 ? { flags: 'r+', start } : { flags: 'wx', mode });
    const noting = part && setInterval(() => noteArrived(stream, start, part), NOTE_EVERY_MS).unref();
    let isAgain = false;
    const receive = async (commands: FtpCommands) => {
      if (isAgain) {
        // The last bytes that a lost connection has brought may still be on their way to the disk.
        stream.destroy();
        if (!stream.closed) await new Promise<void>((done) => stream.once('close', () => done()));
        start = modified ? start + stream.bytesWritten : 0;
        stream = await openBeside(beside, start > 0 ? { flags: 'r+', start } : { flags: 'w' });
      }
      isAgain = true;
      progress?.skip(before + start - progress.bytesOverall);
      // Many servers refuse to begin at the end of a file.
      if (start === 0 || start < size) await commands.download(path, stream, { ...options, offset: start });
      await commands.requireWhole(path, start + stream.bytesWritten, size);
      // A file that only got longer meanwhile, such as a log, has arrived as it was.
      const isSame = !modified || (await commands.modifiedAt(path)) === modified;
      if (!isSame && (await commands.size(path)) <= size)
        throw new Refusal(say('FTP_CHANGED_DURING_DOWNLOAD', { path }));
    };
    try {
      await session.inTurn(receive);
    } finally {
      clearInterval(noting);
      part?.confirm(start + stream.bytesWritten);
      stream.destroy();
    }
    if (own !== mode) await chmod(systemPath(beside), own);
    const now = await findItself(file);
    // While the file was on its way, somebody may have changed the one that it replaces.
    if (now && replaced && versionOf(now) !== versionOf(replaced))
      throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
    const put = () => putHere({ arrived: beside, target: file, overwrite: replaced !== undefined });
    if (!(await takesName(put, beside))) options.skipped.add('LOCAL_NAMES_INVALID', path);
  });
}

async function openBeside(
  path: string,
  how: { flags: string; start?: number; mode?: number },
): Promise<WriteStream> {
  const stream = createWriteStream(systemPath(path), { ...how, highWaterMark: PIECE_BYTES });
  await once(stream, 'open');
  return stream;
}

/** Notes how much has arrived, once it is on the disk: after a power cut nothing else is there. */
function noteArrived(stream: WriteStream & { fd?: number }, done: number, part: KeptPart): void {
  const arrived = done + stream.bytesWritten;
  if (typeof stream.fd !== 'number') return;
  fdatasync(stream.fd, (error) => {
    if (!error) part.confirm(arrived);
  });
}

/**
 * Runs `name`, which gives something here its name. Gives false where the disk can't hold that name: a memory
 * stick takes no ":". The folder `near` has to exist.
 */
async function takesName(name: () => Promise<unknown>, near: string): Promise<boolean> {
  try {
    await name();
    return true;
  } catch (error) {
    const isRefused = REFUSED_NAME.includes((error as NodeJS.ErrnoException).code ?? '');
    if (isRefused && (await findItself(near))) return false;
    throw error;
  }
}

/**
 * Refuses a link in the place of a folder: what the link leads to is no part of the folder that the person
 * has agreed to change.
 */
async function requireFolder(path: string, error: unknown): Promise<void> {
  const found = await findItself(path);
  if (found?.isSymbolicLink()) throw new Refusal(say('LOCAL_FOLDER_IS_LINK', { path }));
  if (!found?.isDirectory()) throw error;
}

/**
 * Gives the path on this machine for a file or folder of the server. Undefined where its name is impossible
 * here; it is then left out.
 */
async function localPathOf(
  remote: string,
  folder: string,
  { made, skipped }: Pick<FetchOptions, 'made' | 'skipped'>,
): Promise<string | undefined> {
  const name = posix.basename(remote);
  const path = join(folder, name);
  // The name comes from the server, and must not lead out of the folder that the person has chosen.
  if (!isSafePathName(name)) skipped.add('LOCAL_NAMES_INVALID', remote);
  else if (await replacesOwn(path, made)) skipped.add('LOCAL_NAMES_ALIKE', remote);
  else return path;
  return undefined;
}

/**
 * Tells whether a file would replace another one of the same download. Many folders take "README" for
 * "readme", while a server can hold both. The folder itself is asked, since every system has folders of
 * either kind.
 */
async function replacesOwn(path: string, made: Made): Promise<boolean> {
  const alike = withoutCase(path);
  const earlier = made.get(alike);
  made.set(alike, path);
  if (earlier === undefined) return false;
  const look = (one: string) => lstat(systemPath(one), { bigint: true }).catch(() => undefined);
  const [first, second] = await Promise.all([look(earlier), look(path)]);
  if (!first || !second) return false;
  const isSame = first.ino === second.ino && first.dev === second.dev;
  // A memory stick may give one file two inode numbers, but has it once in its list.
  return isSame || !(await namesIn(dirname(path))).includes(basename(path));
}

const namesIn = async (folder: string) =>
  (await readdir(systemPath(folder), { encoding: 'buffer' })).map(textOfPath);

/**
 * Describes what has this path itself. Undefined where there is nothing, and also where it can't be looked
 * at: the download then fails by itself, and tells why.
 */
const findItself = (path: string) => lstat(systemPath(path)).catch(() => undefined);

export function requireItems(remotes: unknown): void {
  if (!Array.isArray(remotes) || remotes.length === 0) throw new Refusal(say('REMOTE_PATH_MISSING'));
  requireOwnNames(remotes.map(({ path }) => posix.basename(path)));
}
