/** Making, naming, moving and removing remote files and directories. */
import { posix } from 'node:path';
import { CodedError, Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { PathResult } from '../../types/remote_file';
import { PARTLY_DONE } from '../../types/service_result';
import { requireNoRoot, requirePath } from '../remote_path';
import type { OnServer } from '../server/open_server';
import { isRefused } from '../server/remote_files';
import { STATUS_CODE } from '../server/sftp_numbers';
import { followOnServer } from '../storage/server_drafts';
import type { ClipboardOperation } from './clipboard_payload';
import { placeEntry } from './place_entry';
import { removeTree } from './trees';

export async function createEntry(onServer: OnServer, path: string, isDirectory: boolean): Promise<void> {
  requirePath(path, say('PATH_MISSING'));
  await onServer(async (files) => {
    if (await files.findItself(path)) throw new Refusal(say('FILE_OR_FOLDER_EXISTS'));
    if (isDirectory) await files.makeDirectory(path);
    else await files.withFile(path, 'create', async () => {});
  });
}

export async function renameEntry(onServer: OnServer, oldPath: string, newPath: string): Promise<void> {
  requirePath(oldPath, say('OLD_PATH_MISSING'));
  requirePath(newPath, say('NEW_PATH_MISSING'));
  await onServer(async (files, { place }) => {
    const [entry, taken] = await Promise.all([oldPath, newPath].map((path) => files.findItself(path)));
    if (!entry) throw new Refusal(say('OLD_NAME_GONE'));
    if (taken) throw new Refusal(say('NEW_NAME_TAKEN'));
    try {
      await files.rename(oldPath, newPath);
    } catch (error) {
      // The old name was there just now, so the folder of the new one is missing.
      throw isRefused(error, STATUS_CODE.NO_SUCH_FILE) ? new Refusal(say('TARGET_FOLDER_GONE')) : error;
    }
    await followOnServer(place, oldPath, newPath);
  });
}

/**
 * Deletes what is at a path. A directory goes with all that is in it, unless the person has agreed to delete
 * a file of its name; a link goes alone. When the signal ends the deletion, the rest stays.
 */
export async function deleteEntry(
  onServer: OnServer,
  path: string,
  { signal, mayBeFolder = true }: { signal?: AbortSignal | undefined; mayBeFolder?: boolean } = {},
): Promise<void> {
  requirePath(path, say('PATH_MISSING'));
  requireNoRoot(path);
  await onServer(async (files, server) => {
    const entry = await files.findItself(path);
    if (!entry) throw new Refusal(say('FILE_OR_FOLDER_GONE'));
    if (entry.isFile() || entry.isSymbolicLink()) return files.remove(path);
    if (!entry.isDirectory()) throw new Refusal(say('FILE_KIND_UNSUPPORTED'));
    if (!mayBeFolder) throw new Refusal(say('FILE_IS_FOLDER_NOW'));
    // A link on the way may lead back to the top.
    requireNoRoot(await files.realPath(path));
    try {
      await removeTree(files, server, path, signal);
    } catch (error) {
      if (!signal?.aborted) throw error;
      // The server may have been done before it heard of the stop.
      if (!(await files.findItself(path))) return;
      throw new CodedError(say('FOLDER_DELETION_STOPPED'), PARTLY_DONE);
    }
  });
}

/** Fails unless files can be moved into what is at a path, itself or through a link. */
export const requireFolder = (onServer: OnServer, path: string): Promise<void> =>
  onServer(async (files) => {
    const found = await files.find(path);
    if (!found?.isDirectory()) throw new Refusal(say(found ? 'TARGET_NO_FOLDER' : 'TARGET_FOLDER_GONE'));
  });

export const moveEntries = (onServer: OnServer, sources: string[], target: string, signal?: AbortSignal) =>
  eachInto(onServer, sources, target, 'cut', signal);

export const copyEntries = (onServer: OnServer, sources: string[], target: string) =>
  eachInto(onServer, sources, target, 'copy');

/**
 * Copies or moves one source after the other; a failure doesn't stop the rest. As for `mv`, a target that
 * ends with "/" is a folder.
 */
async function eachInto(
  onServer: OnServer,
  sources: string[],
  target: string,
  operation: ClipboardOperation,
  signal?: AbortSignal,
): Promise<{ results: PathResult[] }> {
  return onServer(async (files, server) => {
    if (!Array.isArray(sources) || sources.length === 0) throw new Refusal(say('SOURCE_PATH_MISSING'));
    if (!target) throw new Refusal(say('TARGET_PATH_MISSING'));
    const paths = sources.filter((path) => path && path !== target);
    if (paths.length === 0) throw new Refusal(say('NOTHING_TO_DO'));
    const intoDirectory = (await files.find(target))?.isDirectory();
    // Without a folder, each source would take the place of the one before.
    const meansDirectory = paths.length > 1 || target.endsWith('/');
    if (meansDirectory && !intoDirectory) throw new Refusal(say('TARGET_FOLDER_GONE'));

    const results: PathResult[] = [];
    for (const path of paths) {
      const newPath = intoDirectory ? posix.join(target, posix.basename(path)) : target;
      let missing = '';
      const error = await failureOf(async () => {
        signal?.throwIfAborted();
        if (!(await files.findItself(path))) throw new Refusal(say('NO_SUCH_FILE'));
        if (newPath.startsWith(`${path}/`)) throw new Refusal(say('PASTE_INTO_ITSELF'));
        if (await files.findItself(newPath)) throw new Refusal(say('NEW_NAME_TAKEN'));
        const item = { operation, sourcePath: path, targetPath: newPath, allowOverwrite: false };
        missing = await placeEntry(files, server, item, signal);
      });
      results.push({ path, ok: error === '', error: error || missing });
    }
    const failed = results.filter(({ ok }) => !ok);
    if (failed.length === 0) return { results };
    const details = sayAll(failed.map(({ path, error }) => say('REASON_AT', { path, reason: error })));
    throw new Refusal(
      say('SOME_PATHS_FAILED', { failed: failed.length, total: paths.length, reason: details }),
    );
  });
}

/** Gives the reason of a failure; the empty text when all went well. */
async function failureOf(work: () => Promise<void>): Promise<string> {
  try {
    await work();
    return '';
  } catch (error) {
    return reasonOf(error) || say('UNKNOWN_REASON');
  }
}
