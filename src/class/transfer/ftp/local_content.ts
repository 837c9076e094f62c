/** Reads what this machine has to send: the content of its files, and the entries of its folders. */
import { once } from 'node:events';
import { constants, createReadStream } from 'node:fs';
import { access, lstat, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { systemPath, textOfPath } from '../../../common/byte_names';
import { Refusal } from '../../../common/errors';
import { ORDINARY_RIGHTS } from '../../../common/file_rights';
import { say } from '../../../common/say';
import { nullWhenMissing } from '../../../common/transfer_error';
import { localMetadata } from '../../../local/tree_stamp';
import { COPIED_BYTES, type Content, inMemory, type OpenFile } from '../../ftp/store_file';
import { localPieces, watchSource } from '../../storage/watch_source';
import type { FolderEntry } from './folder_tree';
import type { Reason } from './skipped_files';

/** So much of a file is read at once: few large pieces keep a fast line busy. */
const PIECE_BYTES = 1024 * 1024;
/** The system's errors for a file that somebody has deleted meanwhile, or that this user may not read. */
const UNREADABLE = ['ENOENT', 'EACCES', 'EPERM'];

/** The reason why a file here can't be read; undefined where the rest can't be sent either. */
export const reasonHere = (error: unknown): Reason | undefined =>
  UNREADABLE.includes((error as NodeJS.ErrnoException).code ?? '') ? 'LOCAL_FILES_UNREADABLE' : undefined;

/** Lists a folder of this machine in the same order each time. */
export async function listLocal(path: string): Promise<FolderEntry[]> {
  const entries = await readdir(systemPath(path), { withFileTypes: true, encoding: 'buffer' });
  const found = await Promise.all(
    entries.map(async (entry): Promise<FolderEntry[]> => {
      const inner = join(path, textOfPath(entry.name));
      // A file of a folder in use may have gone by now.
      const info = await lstat(systemPath(inner)).catch(nullWhenMissing);
      if (!info) return [];
      const [isFile, isDirectory] = [info.isFile(), info.isDirectory()];
      const rights = info.mode & ORDINARY_RIGHTS;
      const size = isFile ? info.size : 0;
      return [{ path: inner, rights, size, changed: info.ctimeMs, isFile, isDirectory }];
    }),
  );
  return found.flat().sort((one, other) => (one.path < other.path ? -1 : 1));
}

export async function contentOf(path: string): Promise<Content> {
  const { size, mode, mtimeMs, ino } = await stat(systemPath(path));
  const rights = mode & ORDINARY_RIGHTS;
  await access(systemPath(path), constants.R_OK);
  if (size <= COPIED_BYTES) return inMemory(await readFile(systemPath(path)), path, rights);
  const version = JSON.stringify([size, mtimeMs, ino]);
  return { size, rights, file: path, version, read: (offset) => openLocal(path, offset, size) };
}

/**
 * Opens a file to be sent up to the size that it has now. What is added later, as to a log, is left for the
 * next time.
 */
async function openLocal(path: string, start: number, size: number): Promise<OpenFile> {
  const look = async () => localMetadata(await stat(systemPath(path)));
  // If the file's time has moved, only a file that has grown counts as unchanged: the bytes that were sent
  // can't be compared on the server.
  const hasGrown = async () => (await stat(systemPath(path))).size > size;
  const watching = await watchSource(look, localPieces(path), size, hasGrown);
  // An earlier attempt may have sent all of the file, and only the server's answer was lost.
  const range = start < size ? { start, end: size - 1 } : { start: size, end: size };
  const stream = createReadStream(systemPath(path), { highWaterMark: PIECE_BYTES, ...range });
  await once(stream, 'open');
  const requireUnchanged = () =>
    watching(path).catch(() => {
      throw new Refusal(say('LOCAL_CHANGED_DURING_UPLOAD', { path }));
    });
  return Object.assign(stream, { requireUnchanged });
}
