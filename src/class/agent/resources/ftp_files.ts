/*
 * Carries out the agent's file operations on a saved FTP site. Apart from the context, they go
 * through `onSite`, which checks that the call is still open, looks up the saved site and lets the
 * work have the call's client in its turn. Work that opens or changes something at a path first
 * has `requireRealPath` check that no link leads elsewhere. Uploads end in `put`, which sends new
 * files straight to the server and leaves replacements to `replaceKeeping`, so that the old
 * content can be kept.
 */
import { posix } from 'node:path';
import { FileInfo, FileType } from 'basic-ftp';
import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { FtpConnection } from '../../../entity/ftp';
import { FtpLogin, FtpRoute, FtpSecurity } from '../../../types/saved_ftp';
import { findRow } from '../../database/rows';
import type { FtpCommands } from '../../ftp/commands';
import { inMemory, storeFile } from '../../ftp/store_file';
import { followOnServer } from '../../storage/server_drafts';
import { FTP_ADAPTER } from './adapters';
import { filePage, MAX_FETCHED_BYTES, readFromSite, sha256Of } from './file_content';
import { leadsElsewhere, nameTaken, noPlainFile, validateTransferBuffer } from './file_input';
import { decodeWhole, readPageWith, startOfPage } from './file_text';
import { searchSite } from './ftp_search';
import { fileChangedSince, replaceKeeping } from './ftp_way_back';
import type { Overwriting } from './operations';
import type { OperationTarget, RoutedAdapter } from './router';

const TYPES = {
  [FileType.Unknown]: 'unknown',
  [FileType.File]: 'file',
  [FileType.Directory]: 'directory',
  [FileType.SymbolicLink]: 'symbolic_link',
};

/**
 * Keyed by the number in the saved row. A number that isn't listed gives undefined.
 */
const SECURITY: Record<number, string> = {
  [FtpSecurity.plain]: 'plain',
  [FtpSecurity.explicitTls]: 'explicit_tls',
  [FtpSecurity.implicitTls]: 'implicit_tls',
};

/** Works with the files of saved FTP connections. */
export const ftpFiles: RoutedAdapter = {
  ...FTP_ADAPTER,
  operations: {
    // The fields are picked by name, so the password and any column added later stay out of the
    // answer unless they are named here.
    async context({ connectionId, logins }) {
      logins.assertOpen();
      const site = requireSite(connectionId);
      const { id, name, host, port, secure, anonymous, proxyType, remark } = site;
      // The home folder comes from the client and not from the saved row, so even this operation
      // needs a client of the call.
      const { home } = await logins.site(connectionId, site);
      return {
        ...{ id, name, host, port, secure: SECURITY[secure], remark, homeDirectory: await home },
        anonymous: anonymous === FtpLogin.anonymous,
        usesProxy: proxyType === FtpRoute.proxy,
      };
    },

    list: (target, path) => onSite(target, async (commands) => (await commands.list(path)).map(describe)),

    stat: (target, path) =>
      onSite(target, async (commands) => {
        // No parent folder lists the root, so its entry is made up here, with no size or time.
        if (path === '/') return { path, name: '/', type: 'directory', sizeBytes: 0, rawModifiedAt: '' };
        const found = await commands.find(path);
        if (!found) throw new Refusal(say('AGENT_FTP_PATH_MISSING'));
        return { path, ...describe(found) };
      }),

    read: (target, path, offset, limit, readIn) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path);
        // The size decides the way: a long file is read from the wanted page on, any other is
        // fetched whole.
        const size = await commands.size(path);
        const asked = { path, offset, limit };
        const refusal = say('AGENT_FTP_BINARY');
        // The whole file never arrives here, so this answer has no digest.
        if (size > MAX_FETCHED_BYTES) {
          // The page may have to start before the offset; `ahead` is the distance. If it starts 10
          // bytes earlier, `ahead` is 10. An offset at or past the end gives an empty buffer
          // without fetching anything.
          const ahead = offset - startOfPage(offset);
          const rest =
            offset < size ? await readFromSite(commands, path, { offset, ahead }) : Buffer.alloc(0);
          // Splits what was fetched at the asked offset: with `ahead` at 10, the first 10 bytes
          // are context and the page begins with the eleventh.
          const page = { ahead: rest.subarray(0, ahead), page: rest.subarray(ahead) };
          return filePage(asked, size, page, { refusal, encoding: readIn });
        }
        const whole = await readFromSite(commands, path);
        // The whole file tells its encoding better than a single page.
        const encoding = readIn ?? (await decodeWhole(whole))?.encoding;
        // The page is cut from the fetched bytes, without asking the server again. From here on
        // `whole.length` counts and not `size`, as the file may have changed between the two
        // requests.
        const part = await readPageWith(
          async (range) => whole.subarray(range.offset, range.offset + range.length),
          asked,
          whole.length,
        );
        const page = filePage(asked, whole.length, part, { refusal, encoding });
        // The digest covers the whole file even if the page is short. An upload can name it as
        // `expectedSha256`, and is then refused if the content has changed.
        return { ...page, sha256: await sha256Of(whole) };
      }),

    fetch: (target, path, maxBytes) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path);
        return readFromSite(commands, path, { maxBytes });
      }),

    // Makes the request with which a search would begin, a listing or a fetch, and drops the
    // result. What fails there fails here already.
    assertSearchable: (target, path) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path);
        if (await commands.isDirectory(path)) await commands.list(path);
        else await readFromSite(commands, path);
      }),

    search: (target, path, query, maxMatches) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path);
        return searchSite(commands, path, query, maxMatches);
      }),

    mkdir: (target, path) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path);
        await commands.makeDirectory(path);
        return { path };
      }),

    // The content is checked before the site is contacted. The digest is that of the bytes handed
    // over; nothing is read back.
    async upload(target, path, content, overwriting) {
      const result = await put(target, path, validateTransferBuffer(content), overwriting);
      return { ...result, sha256: await sha256Of(content) };
    },

    rename: (target, oldPath, newPath, overwrite) =>
      onSite(target, async (commands) => {
        // If the path is a link, the link itself is renamed.
        for (const path of [oldPath, newPath]) await requireRealPath(commands, path, false);
        if (!(await commands.exists(oldPath))) throw new Refusal(say('AGENT_OLD_PATH_MISSING'));
        // A rename over FTP can't carry a condition that the new name be free, so this is asked
        // beforehand.
        const overwritten = await commands.exists(newPath);
        if (overwritten && !overwrite) throw new Refusal(say('AGENT_NEW_PATH_TAKEN'));
        await commands.rename(oldPath, newPath);
        // Comes after the rename, so a rename that the server refuses changes nothing here.
        await followOnServer(commands.place, oldPath, newPath);
        return { oldPath, newPath, overwritten };
      }),

    delete: (target, path) =>
      onSite(target, async (commands) => {
        await requireRealPath(commands, path, false);
        const found = await commands.find(path);
        // Hidden names are missing from listings, so the server is asked whether this is a folder.
        // A listed link counts as no folder, even if it leads to one: DELE then removes the link
        // itself.
        const isDirectory = found ? found.isDirectory : await commands.isDirectory(path);
        await commands.send(`${isDirectory ? 'RMD' : 'DELE'} ${path}`);
        return { path, type: isDirectory ? 'directory' : 'file' };
      }),
  },
};

/**
 * Reads the row anew each time, so a site that was deleted during a call is refused at the next
 * operation.
 */
function requireSite(id: string): typeof FtpConnection.$inferSelect {
  const site = findRow(requireHandle('dataSource'), FtpConnection, id);
  if (!site) throw new Refusal(say('AGENT_FTP_SITE_GONE'));
  return site;
}

export async function onSite<T>(
  { connectionId, logins }: OperationTarget,
  work: (commands: FtpCommands) => Promise<T>,
): Promise<T> {
  logins.assertOpen();
  try {
    const client = await logins.site(connectionId, requireSite(connectionId));
    // The `await` matters: without it a failure of the work would bypass the `catch` below.
    return await client.inTurn(work);
  } catch (error) {
    // A stop ends the connection, so that any request over it fails. The stop is the reason to report then.
    logins.assertOpen();
    throw error;
  }
}

/** Fails if the path leads through a link: only the text of the path was judged and approved. */
export async function requireRealPath(commands: FtpCommands, path: string, isFollowed = true): Promise<void> {
  // The root has no parent that could lead elsewhere.
  if (path === '/') return;
  // Missing folders are made later, so the nearest one that exists is checked.
  let folder = posix.dirname(path);
  let real = await commands.realDirectory(folder);
  // Climbs until the server knows a folder. For `/a/b/c/new`, where just `/a` exists, it asks for
  // `/a/b/c`, `/a/b` and `/a`. The comparison below then concerns `/a`.
  for (; real === undefined && folder !== '/'; real = await commands.realDirectory(folder))
    folder = posix.dirname(folder);
  // Some servers make no difference between capitals and small letters.
  if (real !== undefined && real.toLowerCase() !== folder.toLowerCase())
    throw leadsElsewhere(posix.join(real, posix.relative(folder, path)));
  // If the search had to climb, the parent is missing and nothing can lie at the path. Renaming
  // and deleting act on the link itself, so they pass `isFollowed` as false.
  const link = isFollowed && folder === posix.dirname(path) ? await linkAt(commands, path) : undefined;
  // A relative link counts from its own folder: `../x` in `/srv/www` leads to `/srv/x`.
  if (link !== undefined) throw leadsElsewhere(posix.resolve(folder, link));
}

async function linkAt(commands: FtpCommands, path: string): Promise<string | undefined> {
  const found = await commands.find(path).catch(() => undefined);
  return found?.isSymbolicLink ? found.link : undefined;
}

/**
 * Keys without a value are left out. An invalid time gives NaN, which drops `modifiedAt`, where
 * `toISOString` would throw; the server's own text stays in `rawModifiedAt`.
 */
function describe({ name, type, size, modifiedAt, rawModifiedAt, permissions, link }: FileInfo) {
  return {
    ...{ name, type: TYPES[type], sizeBytes: size, rawModifiedAt },
    // Some servers send invalid times.
    ...(modifiedAt?.getTime() && { modifiedAt: modifiedAt.toISOString() }),
    ...(permissions && { permissions }),
    ...(link && { link }),
  };
}

/**
 * A file that is replaced keeps its rights if the server can set them. Its old content is kept in the
 * records.
 */
function put(target: OperationTarget, path: string, bytes: Buffer, overwriting: Overwriting) {
  const { overwrite, expectedSha256 } = overwriting;
  // The checks and the write are one piece of work for `inTurn`. Split into two, they would let
  // another operation of the call come between them.
  return onSite(target, async (commands) => {
    await requireRealPath(commands, path);
    const overwritten = await commands.exists(path);
    if (overwritten && !overwrite) throw nameTaken();
    // If no listing shows the file, nothing but its name is known.
    const existing = overwritten
      ? ((await commands.find(path)) ?? new FileInfo(posix.basename(path)))
      : undefined;
    if (existing?.isDirectory) throw noPlainFile();
    // A digest means that the file was read before. If it is gone now, that is a change too, and
    // the upload mustn't create it anew.
    if (!existing && expectedSha256) throw fileChangedSince(path);
    // `replaceKeeping` compares the digest with the old content and may give a `changeId`. A new
    // file has no old content, so it gets none.
    const kept = existing
      ? await replaceKeeping(commands, { path, bytes, existing, expectedSha256 }, target)
      : await storeFile(commands, path, inMemory(bytes), undefined);
    return { path, bytesWritten: bytes.length, overwritten, ...kept };
  });
}
