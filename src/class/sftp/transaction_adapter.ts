import { posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { bytesOfText } from '../../common/byte_names';
import { messageOf, Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import type { FileBeside } from '../../types/file_beside';
import { escapePath } from '../remote_path';
import { CommandFailure, isNotRun } from '../server/command';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { type NotedFile, noteBeside, withCopyBeside } from '../storage/files_beside';
import type { ClipboardOperation } from './clipboard_payload';
import { type TransactionAdapter, targetChanged } from './clipboard_transaction';
import { mergeFolder } from './merge_folder';
import type { PutError } from './put_error';
import { besidePath, copyInto, hasMoreThanRights, takeName } from './take_place';
import {
  copyReadable,
  eachInTree,
  refuseLasting,
  refuseMounts,
  removeCopy,
  removeTree,
  statsInTree,
} from './trees';

/** So many temporary names beside a target may be taken before the search ends. */
const TEMPORARY_NAMES = 8;

/**
 * The requests to a server that copies, moves and pastes within it need. The signal ends a copy that runs.
 */
export function transactionAdapter(
  files: RemoteFiles,
  server: OpenServer,
  operation: ClipboardOperation,
  signal?: AbortSignal,
): TransactionAdapter & AsyncDisposable & { kept: string[]; changed: string[] } {
  /** Files that weren't replaced when another folder merged into theirs, by their paths in it. */
  const kept: string[] = [];
  /** The files in `kept` that somebody has changed since the person was asked. */
  const changed: string[] = [];
  /** All files in the target that have changed since then, as a command prints their names. */
  let newer: ReadonlySet<string> = new Set();
  const noted = new Map<string, NotedFile>();
  /** When the work was stopped, the failure gives the reason for that, and not that some command ended. */
  const run = async (command: string) => {
    try {
      return await server.run(command, { signal });
    } catch (error) {
      throw signal?.aborted ? signal.reason : error;
    }
  };
  const pathExists = async (path: string) => (await files.findItself(path)) !== null;
  const forget = (path: string) => {
    noted.get(path)?.forget();
    noted.delete(path);
  };
  const removePath = async (path: string, remove = removeCopy) => {
    // Once it is half removed, a file is nobody's original any more.
    noted.get(path)?.turnInto({ kind: 'copy', path });
    await remove(files, server, path);
    forget(path);
  };
  /** The target, once it is known that files can be made in it. Beside it that may be impossible. */
  let mayMakeMarks: string | undefined;
  /** Empty files that were made to compare times: whatever changes from now on is newer than they are. */
  const marks: string[] = [];
  const newMark = (folder: string) => {
    const mark = besidePath(folder);
    noted.set(mark, noteBeside(server.place, { kind: 'copy', path: mark }));
    marks.push(mark);
    return mark;
  };
  /**
   * Set when a source was copied to be moved: a file as old as the copy, and the state of what was already
   * newer than it.
   */
  let copied: { mark: string; changes: string } | undefined;
  return {
    kept,
    changed,
    async createTemporaryPath(targetPath, purpose, name) {
      for (let attempt = 0; attempt < TEMPORARY_NAMES; attempt++) {
        const path = posix.join(posix.dirname(targetPath), newBesideName(`clipboard-${purpose}-`));
        if (await pathExists(path)) continue;
        const file: FileBeside =
          name === undefined ? { kind: 'copy', path } : { kind: 'original', path, name };
        noted.set(path, noteBeside(server.place, file));
        return path;
      }
      throw new Refusal(say('NO_TEMPORARY_NAME'));
    },
    async requireRemovable(sourcePath) {
      try {
        if ((await files.lstat(sourcePath)).isDirectory()) await refuseMounts(server, sourcePath);
        await refuseLasting(server, sourcePath);
      } catch (error) {
        // Where no command runs, nothing can be copied either, and that failure says why.
        if (!isNotRun(error)) throw error;
      }
    },
    async copyPath(sourcePath, newPath) {
      const [from, to] = [sourcePath, newPath].map(escapePath);
      if (operation === 'copy') {
        return (await run(copyReadable(sourcePath, newPath))).split('\n').filter(Boolean);
      }
      const mark = newMark(posix.dirname(sourcePath));
      copied = { mark, changes: '' };
      // What is moved keeps its owner, its rights and its times, also on another disk.
      const noteChanges = `touch ${escapePath(mark)} || exit\n${changesSince(mark, sourcePath)}`;
      copied.changes = await run(`${noteChanges}\ncp -a -- ${from} ${to}`);
      return [];
    },
    async renameNoReplace(path, newPath) {
      await files.rename(path, newPath);
      forget(path);
    },
    async replaceFile(path, targetPath) {
      const [file, target, isSpecial] = await Promise.all([
        files.lstat(path),
        files.findItself(targetPath),
        hasMoreThanRights(server, targetPath),
      ]);
      if (!file.isFile() || !target?.isFile()) return false;
      const takesName = !isSpecial && (await takeName(files, server, { ...file, path }, targetPath, target));
      const isReplaced =
        takesName ||
        (await copyInto(files, server, { path, size: file.size }, targetPath, target)) === 'done';
      if (isReplaced) forget(path);
      return isReplaced;
    },
    async canMoveInto(path, targetPath) {
      const [folder, target] = await Promise.all([files.lstat(path), files.findItself(targetPath)]);
      if (!folder.isDirectory() || !target?.isDirectory()) return false;
      const remove = (probe: string) => files.removeIfThere(probe);
      const probe = <T>(use: (from: string, to: string) => Promise<T>) =>
        withCopyBeside(server.place, besidePath(path), remove, (from) =>
          withCopyBeside(server.place, besidePath(targetPath), remove, (to) => use(from, to)),
        );
      try {
        for (const each of [path, targetPath]) {
          await refuseMounts(server, each).catch((error) => {
            if (!isNotRun(error)) throw error;
          });
        }
        await probe(async (from, to) => {
          await files.withFile(from, 'create', async () => {});
          await files.rename(from, to);
        });
        mayMakeMarks = targetPath;
        return true;
      } catch {
        // Any other obstacle is reported when the target is replaced as a whole.
        return false;
      }
    },
    async mergeFolder(path, targetPath, isWhole = false) {
      const [folder, target] = await Promise.all([files.lstat(path), files.findItself(targetPath)]);
      if (!folder.isDirectory() || !target?.isDirectory()) return false;
      const assertCurrent = () => signal?.throwIfAborted();
      if (isWhole) {
        if (newer.size > 0) throw targetChanged(targetPath);
        await mergeFolder(files, server, path, targetPath, { assertCurrent });
        return true;
      }
      let refusal: PutError | undefined;
      let placed = 0;
      const merging = mergeFolder(files, server, path, targetPath, {
        assertCurrent,
        onPlaced() {
          placed += 1;
        },
        leaveOut(file, error) {
          if (error.code !== 'FILE_REFUSED') throw error;
          refusal ??= error;
          kept.push(file);
        },
        mayReplace(file) {
          if (!newer.has(bytesOfText(file).toString())) return true;
          changed.push(file);
          kept.push(file);
          return false;
        },
      });
      await merging.catch((error) => {
        if (placed === 0) throw error;
        throw new Refusal(sayAll([messageOf(error), say('PASTED_IN_PART', { count: placed })]));
      });
      if (kept.length > 0 && placed === 0) throw refusal ?? targetChanged(targetPath);
      return true;
    },
    async watchTarget(targetPath, { itself, at, inside } = {}) {
      const found = await files.findItself(targetPath);
      if (!found?.isDirectory()) {
        const before = itself ?? found;
        return async () => isSame(await files.findItself(targetPath), before);
      }
      const watchByRequests = async () => {
        const before = await (inside ?? statsInTree(files, targetPath));
        return async (incoming: string) => {
          newer = await findChanged(files, targetPath, before, incoming);
          return true;
        };
      };
      if (inside) return watchByRequests();
      const mark = newMark(mayMakeMarks ?? posix.dirname(targetPath));
      try {
        const markNow = `touch ${escapePath(mark)}`;
        // The smallest systems know no parts of a second. There the file gets the present time.
        await run(at ? `touch -d @${at} ${escapePath(mark)} 2>/dev/null || ${markNow}` : markNow);
      } catch (error) {
        if (isNotRun(error)) return watchByRequests();
        throw error;
      }
      return async (incoming) => {
        const names = await run(replacedSince(mark, targetPath, incoming));
        newer = new Set(names.split('\0').filter(Boolean));
        return true;
      };
    },
    pathExists,
    async removePath(path) {
      try {
        await removePath(path);
      } catch (error) {
        // After a lost line, the next connection removes the path.
        if (isRefused(error) || error instanceof CommandFailure) throw error;
      }
    },
    async removeMoved(sourcePath) {
      if (!copied) return removeEmptied(files, sourcePath, kept);
      const { mark, changes } = copied;
      // A new name counts as a change of the file itself, so this is asked before the source is renamed.
      const touched = `find ${escapePath(sourcePath)} -prune ! -type d -cnewer ${escapePath(mark)} 2>/dev/null`;
      if (await server.run(`${touched} || true`)) throw new Refusal(say('SOURCE_CHANGED_DURING_MOVE'));
      // Under another name, nobody who looks for the source changes it any more.
      const aside = besidePath(posix.dirname(sourcePath));
      noted.set(aside, noteBeside(server.place, { kind: 'original', path: aside, name: sourcePath }));
      await files.rename(sourcePath, aside);
      try {
        if ((await server.run(changesSince(mark, aside))) !== changes)
          throw new Refusal(say('SOURCE_CHANGED_DURING_MOVE'));
        if (kept.length === 0) return await removePath(aside, removeTree);
        await removeAllBut(kept, files, aside);
        await files.rename(aside, sourcePath);
        return forget(aside);
      } catch (error) {
        await files.rename(aside, sourcePath);
        forget(aside);
        // The person knows the rest by the name that it has again.
        throw new Refusal(messageOf(error).replaceAll(aside, sourcePath));
      }
    },
    /** Files that still lie there afterwards are taken care of at the next connection. */
    async [Symbol.asyncDispose]() {
      for (const mark of marks) {
        await files.removeIfThere(mark).then(
          () => forget(mark),
          () => {},
        );
      }
      for (const file of noted.values()) file[Symbol.dispose]();
    },
  };
}

const isSame = (one: RemoteStats | null | undefined, other: RemoteStats | null | undefined) =>
  one?.mode === other?.mode && one?.size === other?.size && one?.mtime === other?.mtime;

/** Does what `replacedSince` does, for a login that may run no commands. */
async function findChanged(
  files: RemoteFiles,
  folder: string,
  before: ReadonlyMap<string, RemoteStats>,
  incoming: string,
): Promise<ReadonlySet<string>> {
  const [now, arriving] = await Promise.all([folder, incoming].map((path) => statsInTree(files, path)));
  const changed = [...(now ?? [])].filter(
    ([path, attrs]) => !attrs.isDirectory() && arriving?.has(path) && !isSame(attrs, before.get(path)),
  );
  return new Set(changed.map(([path]) => bytesOfText(path).toString()));
}

/**
 * Removes the folders of a source whose files have moved. A file that is in them now is somebody's, and
 * stays.
 */
async function removeEmptied(files: RemoteFiles, path: string, kept: string[]): Promise<void> {
  const remove = (folder: string) => removeIfEmpty(files, folder);
  await eachInTree(files, path, async ({ attrs }, inner) => attrs.isDirectory() && remove(inner));
  await remove(path);
  if (kept.length === 0 && (await files.findItself(path)))
    throw new Refusal(say('SOURCE_CHANGED_DURING_MOVE'));
}

const removeIfEmpty = (files: RemoteFiles, folder: string) =>
  files.removeDirectory(folder).catch((error) => {
    if (!isRefused(error)) throw error;
  });

async function removeAllBut(kept: string[], files: RemoteFiles, path: string): Promise<void> {
  const isKept = (inner: string) => kept.some((file) => `${inner}/`.startsWith(`${posix.join(path, file)}/`));
  await eachInTree(files, path, async ({ attrs }, inner) => {
    if (isKept(inner)) return;
    await (attrs.isDirectory() ? removeIfEmpty(files, inner) : files.remove(inner));
  });
}

/**
 * Prints a text that differs once something in a path has changed since the file `mark` was made. Some files
 * may have a time that is still to come, and `rsync -a` gives a new file an old one: where the system knows
 * when a file itself was changed, that time counts. Of files that are newer already the content counts, too:
 * a program that writes all the time has written before, and does again. The smallest systems can only count.
 */
const changesSince = (mark: string, path: string) => `set -- ${[mark, path].map(escapePath).join(' ')}
newer=-cnewer
find "$1" -cnewer "$1" >/dev/null 2>&1 || newer=-newer
ls -di -- "$2" | { read -r inode rest; echo "$inode"; }
{
find "$2" -prune -newer "$1" -exec echo newer \\;
if [ -d "$2" ] && [ ! -L "$2" ]; then
cd -- "$2" && find . ! -name . "$newer" "../\${1##*/}" -print -type f -exec cksum {} +
fi
} 2>/dev/null | { cksum 2>/dev/null || wc -l; }`;

/**
 * Prints which files in a folder have changed since the file `mark` was made, as far as `incoming` has
 * something of the same name.
 */
const replacedSince = (mark: string, folder: string, incoming: string) =>
  `cd -- ${escapePath(folder)} && find . ! -type d -newer ${escapePath(mark)} -exec sh -c '
for path; do [ ! -e "$0/$path" ] && [ ! -L "$0/$path" ] || printf "%s\\0" "\${path#./}"; done' ${escapePath(incoming)} {} +`;
