import { posix } from 'node:path';
import { CodedError, messageOf, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { shortLine } from '../../../common/short_line';
import type { OpenServer } from '../../server/open_server';
import { isRefused, type RemoteFiles } from '../../server/remote_files';
import type { RemoteStats } from '../../server/remote_stats';
import { readEntries } from '../../server/thread/directory_listing';
import { contentOf, putFile } from '../../sftp/put_file';
import { swap } from '../../sftp/take_place';
import { followOnServer } from '../../storage/server_drafts';
import { isOwnPath } from '../policy/own_folders';
import { REMOTE_LINUX_SFTP_ADAPTER } from './adapters';
import { filePage, sha256Of } from './file_content';
import { leadsElsewhere, nameTaken, noPlainFile, octal, validateTransferBuffer } from './file_input';
import { type ByteRange, readPageWith } from './file_text';
import { NoRoot } from './no_root';
import type { OperationTarget, RoutedAdapter } from './router';
import { describeHost, requireLinuxHost } from './saved_host';

const SPECIAL_BITS = 0o7000;
/** The number of this error in the SFTP protocol. */
const PERMISSION_DENIED = 3;

/** Works with the files of saved hosts by SFTP. */
export const remoteLinuxSftp: RoutedAdapter = {
  ...REMOTE_LINUX_SFTP_ADAPTER,
  operations: {
    async context({ connectionId, logins }) {
      logins.assertOpen();
      return describeHost(requireHost(connectionId));
    },

    stat: (target, path) => onHost(target, async (files) => describe(await files.stat(path))),

    list: (target, path) =>
      onHost(target, async (files) => {
        const place = await realPathOf(files, path);
        if (isOwnPath(place)) throw new Refusal(say('AGENT_OWN_PATH', { path: place }));
        // For a file, the server would say that there is no such folder.
        if ((await files.find(path))?.isFile()) throw new Refusal(say('AGENT_IS_A_FILE'));
        const entries: Promise<object>[] = [];
        for await (const found of readEntries(files, path))
          for (const { filename: name, longname, attrs } of found) {
            const link = attrs.isSymbolicLink() ? targetOf(files, posix.join(path, name)) : undefined;
            entries.push(Promise.resolve(link).then((to) => ({ name, longname, ...describe(attrs), ...to })));
          }
        return Promise.all(entries);
      }),

    read: (target, path, offset, limit, encoding) =>
      onHost(target, async (files) => {
        const found = await files.stat(path);
        if (!found.isFile()) throw new Refusal(say('AGENT_READ_PLAIN_FILES'));
        const asked = { path, offset, limit };
        const page = await readPageWith((range) => readPart(files, path, range), asked, found.size);
        const refusal = say('AGENT_FILE_BINARY');
        return filePage(asked, found.size, page, { refusal, encoding });
      }),

    mkdir: (target, path) =>
      onHost(target, async (files) => {
        if (await files.findItself(path)) throw new Refusal(say('AGENT_PATH_TAKEN'));
        return { path, made: await makeFolders(files, path) };
      }),

    async upload(target, path, content, { overwrite }) {
      const result = await put(target, path, validateTransferBuffer(content), overwrite);
      return { ...result, sha256: await sha256Of(content) };
    },

    rename: (target, oldPath, newPath, overwrite) =>
      onHost(target, async (files, server) => {
        // If the path is a link, the link itself is renamed.
        for (const path of [oldPath, newPath]) await requireRealPath(files, path, false);
        const moved = await files.findItself(oldPath);
        if (!moved) throw new Refusal(say('AGENT_OLD_PATH_MISSING'));
        const replaced = await files.findItself(newPath);
        if (replaced && !overwrite) throw new Refusal(say('AGENT_NEW_PATH_TAKEN'));
        // A missing target folder is found here: the server's complaint would name the file that is moved.
        if (!replaced) await files.stat(posix.dirname(newPath));
        // The server refuses this if somebody else has taken the name meanwhile.
        const move = replaced ? files.renameOver(oldPath, newPath) : files.rename(oldPath, newPath);
        const isMoved = await move.catch((error) => explainMove(files, oldPath, newPath, error));
        if (isMoved === false) {
          const hasFolder = moved.isDirectory() || replaced?.isDirectory();
          if (hasFolder || !(await swap(files, server, oldPath, newPath)))
            throw new Refusal(say('AGENT_NOT_REPLACED'));
        }
        await followOnServer(server.place, oldPath, newPath);
        return { oldPath, newPath, overwritten: replaced !== null };
      }),

    delete: (target, path) =>
      onHost(target, async (files) => {
        const found = await files.findItself(path);
        if (!found) throw new Refusal(say('AGENT_PATH_MISSING'));
        const isDirectory = found.isDirectory();
        await (isDirectory ? files.removeDirectory(path) : files.remove(path));
        return { path, type: isDirectory ? 'directory' : 'file' };
      }),

    chmod: (target, path, mode) =>
      onHost(target, async (files) => {
        await requireRealPath(files, path);
        const found = await files.stat(path);
        // A folder keeps its special bits, which make it a shared one: nobody has asked to change them, and
        // no tool could set them again.
        const kept = found.isDirectory() ? found.mode & SPECIAL_BITS : 0;
        await files.setRights(path, kept | mode);
        return { path, mode: octal(mode), previousMode: octal(found.mode & 0o7777) };
      }),
  },
};

const requireHost = (id: string) =>
  requireLinuxHost(id, say('AGENT_FILES_HOST_GONE'), say('AGENT_FILES_LINUX_ONLY'));

/** The library's error if `sudo` ends at once instead of giving access to the files. */
const SUDO_ENDED = /exit code 1 while establishing SFTP session$/;

async function onHost<T>(
  { connectionId, logins }: OperationTarget,
  work: (files: RemoteFiles, server: OpenServer) => Promise<T>,
): Promise<T> {
  logins.assertOpen();
  try {
    return await logins.host(connectionId, requireHost(connectionId)).onServer(work);
  } catch (error) {
    // A stop ends the connection, so that any request over it fails. The stop is the reason to report then.
    logins.assertOpen();
    if (logins.asRoot && SUDO_ENDED.test(messageOf(error))) throw new NoRoot();
    if (logins.asRoot || !isRefused(error, PERMISSION_DENIED)) throw error;
    throw new Refusal(say('AGENT_TRY_AS_ROOT', { reason: messageOf(error) }));
  }
}

function describe(stats: RemoteStats) {
  const { size: sizeBytes, mode, uid, gid, atime, mtime } = stats;
  const kind = {
    isDirectory: stats.isDirectory(),
    isFile: stats.isFile(),
    isSymbolicLink: stats.isSymbolicLink(),
  };
  return { sizeBytes, mode, uid, gid, atime, mtime, ...kind };
}

/** Where a link leads; empty if the link has just gone. */
const targetOf = (files: RemoteFiles, path: string): Promise<{ link?: string }> =>
  files.readLink(path).then(
    (link) => ({ link: shortLine(link) }),
    () => ({}),
  );

/** Fails if the path leads through a link: only the text of the path was judged and approved. */
async function requireRealPath(files: RemoteFiles, path: string, isFollowed = true): Promise<void> {
  const place = posix.join(await realPathOf(files, posix.dirname(path)), posix.basename(path));
  const isLink = isFollowed && (await files.findItself(place))?.isSymbolicLink();
  const real = isLink ? await realPathOf(files, place) : place;
  if (real !== path) throw leadsElsewhere(real);
}

/** The server doesn't say that a move fails because it leads to another disk. */
async function explainMove(files: RemoteFiles, from: string, to: string, error: unknown): Promise<never> {
  const isApart = isRefused(error) && (await files.areOnTwoDisks(posix.dirname(from), posix.dirname(to)));
  throw isApart ? new Refusal(say('AGENT_OTHER_DISK')) : error;
}

/** Makes a folder, and those above it that are missing. Gives the uppermost one that it has made. */
async function makeFolders(files: RemoteFiles, path: string): Promise<string> {
  const above = posix.dirname(path);
  const top = (await files.find(above)) ? path : await makeFolders(files, above);
  await requireRealPath(files, path);
  await files.makeDirectory(path);
  return top;
}

/**
 * The real path of a file or folder. If the server refuses to tell it, the given path is used, and the
 * request itself will fail with the reason.
 */
const realPathOf = (files: RemoteFiles, path: string): Promise<string> =>
  files.realPath(path).catch((error) => {
    if (isRefused(error)) return path;
    throw error;
  });

/** Servers may give less than they are asked for, so a part is read in as many steps as it takes. */
async function readPart(files: RemoteFiles, path: string, { offset, length }: ByteRange): Promise<Buffer> {
  const pieces: Buffer[] = [];
  if (length === 0) return Buffer.alloc(0);
  await files.withFile(path, 'read', async (file) => {
    for (let done = 0; done < length; ) {
      const piece = await files.read(file, offset + done, length - done);
      if (piece.length === 0) return;
      pieces.push(piece);
      done += piece.length;
    }
  });
  return Buffer.concat(pieces);
}

/** A file that is replaced keeps its owner and its rights. */
function put(target: OperationTarget, path: string, bytes: Buffer, overwrite: boolean) {
  return onHost(target, async (files, server) => {
    await requireRealPath(files, path);
    const found = await files.find(path);
    if (found && !overwrite) throw nameTaken();
    if (found && !found.isFile()) throw noPlainFile();
    try {
      const overwritten = await putFile(files, server, path, contentOf(files, bytes), { overwrite });
      return { path, bytesWritten: bytes.length, overwritten };
    } catch (error) {
      // Somebody else has taken the name meanwhile.
      throw error instanceof CodedError && error.code === 'FILE_EXISTS' ? nameTaken() : error;
    }
  });
}
