import { posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { bytesOfText } from '../../common/byte_names';
import { messageOf, Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import type { FileBeside } from '../../types/file_beside';
import { CommandFailure, isNotRun } from '../server/command';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { type NotedFile, noteBeside, withCopyBeside } from '../storage/files_beside';
import type { ClipboardOperation } from './clipboard_payload';
import { type TransactionAdapter, targetChanged } from './clipboard_transaction';
import { mergeFolder } from './merge_folder';
import type { PutError } from './put_error';
import { escapePath } from './remote_path';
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

/** Names beside a target that may be taken before it gives up. */
const TEMPORARY_NAMES = 8;

/** What copies, moves and pastes within a server need of it. The signal ends a copy that runs. */
export function transactionAdapter(
  files: RemoteFiles,
  server: OpenServer,
  operation: ClipboardOperation,
  signal?: AbortSignal,
): TransactionAdapter & AsyncDisposable & { kept: string[]; changed: string[] } {
  /** What isn't replaced in a folder that another one merges into, by its path there. */
  const kept: string[] = [];
  /** Those among them that somebody has changed since the person was asked. */
  const changed: string[] = [];
  /** All that has changed in the target since then, as a command prints it. */
  let newer: ReadonlySet<string> = new Set();
  const noted = new Map<string, NotedFile>();
  /** What was stopped says why, and not that some command was. */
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
    // Half removed it is nobody's original any more.
    noted.get(path)?.turnInto({ kind: 'copy', path });
    await remove(files, server, path);
    forget(path);
  };
  /** The target, once it is known that files can be made in it. That may not be so beside it. */
  let mayMakeMarks: string | undefined;
  /** Whatever changes from now on is newer than these. */
  const marks: string[] = [];
  const newMark = (folder: string) => {
    const mark = besidePath(folder);
    noted.set(mark, noteBeside(server.place, { kind: 'copy', path: mark }));
    marks.push(mark);
    return mark;
  };
  /** Of a source that was copied to be moved: a file as old as the copy, and how what was newer than that already was. */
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
        // Then nothing can be copied either, and that says why.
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
      // What moves keeps its owner, its rights and its times, also to another disk.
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
        // Whatever else is in the way, the other way says so.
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
        // The smallest systems know no parts of a second.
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
        // Without a line, the next connection does it.
        if (isRefused(error) || error instanceof CommandFailure) throw error;
      }
    },
    async removeMoved(sourcePath) {
      if (!copied) return removeEmptied(files, sourcePath, kept);
      const { mark, changes } = copied;
      // A new name counts as a change of the file itself.
      const touched = `find ${escapePath(sourcePath)} -prune ! -type d -cnewer ${escapePath(mark)} 2>/dev/null`;
      if (await server.run(`${touched} || true`)) throw new Refusal(say('SOURCE_CHANGED_DURING_MOVE'));
      // Nobody who looks for it by its name changes it any more.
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
        // The person knows what remains by the name that it has again.
        throw new Refusal(messageOf(error).replaceAll(aside, sourcePath));
      }
    },
    /** What still lies there afterwards is taken care of at the next connection. */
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

/** For a login that may run no commands: what `replacedSince` tells. */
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

/** Of a folder whose files have moved. Whatever is in it now is somebody's, and stays. */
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
 * Prints another text once something in a path has changed since a file beside it was made. Some may have a time that is
 * still to come, and `rsync -a` gives a new file an old one: where the system knows when a file itself was changed, that
 * counts. Of what is newer already the content counts, too: whoever writes all the time has written before, and does again.
 * The smallest systems can only count.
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

/** Prints what has changed in a folder since a file was made, as far as `incoming` has something of the same name. */
const replacedSince = (mark: string, folder: string, incoming: string) =>
  `cd -- ${escapePath(folder)} && find . ! -type d -newer ${escapePath(mark)} -exec sh -c '
for path; do [ ! -e "$0/$path" ] && [ ! -L "$0/$path" ] || printf "%s\\0" "\${path#./}"; done' ${escapePath(incoming)} {} +`;
