import { posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { FileBeside } from '../../types/file_beside';
import { isNotRun } from '../server/command';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { type NotedFile, noteBeside } from '../storage/files_beside';
import type { ClipboardOperation } from './clipboard_payload';
import type { TransactionAdapter } from './clipboard_transaction';
import { escapePath } from './remote_path';
import { besidePath, copyInto, hasMoreThanRights, takeName } from './take_place';
import { removeTree, versionOfTree } from './trees';

/** Names beside a target that may be taken before it gives up. */
const TEMPORARY_NAMES = 8;

/** What copies, moves and pastes within a server need of it. The signal ends a copy that runs. */
export function transactionAdapter(
  files: RemoteFiles,
  server: OpenServer,
  operation: ClipboardOperation,
  signal?: AbortSignal,
): TransactionAdapter & AsyncDisposable {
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
  const removePath = async (path: string) => {
    // Half removed it is nobody's original any more.
    noted.get(path)?.turnInto({ kind: 'copy', path });
    await removeTree(files, server, path);
    forget(path);
  };
  const versionOf = async (path: string) => {
    const found = await files.findItself(path);
    const itself = JSON.stringify([found?.mode, found?.size, found?.mtime]);
    if (!found?.isDirectory()) return itself;
    return versionOfTree(server, path).catch((error) => {
      if (isNotRun(error)) return itself;
      throw error;
    });
  };
  /** Of a source that was copied to be moved: a file as old as the copy, and what was newer than that already. */
  let copied: { mark: string; changes: string } | undefined;
  return {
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
    async copyPath(sourcePath, newPath) {
      const [from, to] = [sourcePath, newPath].map(escapePath);
      if (operation === 'copy') {
        await run(`cp -r -- ${from} ${to}`);
        return;
      }
      // What couldn't be removed afterwards is refused before it is copied.
      await versionOf(sourcePath);
      copied = { mark: besidePath(posix.dirname(sourcePath)), changes: '' };
      const { mark } = copied;
      noted.set(mark, noteBeside(server.place, { kind: 'copy', path: mark }));
      // What moves keeps its owner, its rights and its times, also to another disk.
      const script = `touch ${escapePath(mark)} && ${changesSince(mark, sourcePath)} && cp -a -- ${from} ${to}`;
      copied.changes = await run(script);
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
    versionOf,
    pathExists,
    removePath,
    async removeCopied(sourcePath) {
      if (!copied) return;
      const { mark, changes } = copied;
      // Nobody who looks for it by its name changes it any more.
      const aside = besidePath(posix.dirname(sourcePath));
      noted.set(aside, noteBeside(server.place, { kind: 'original', path: aside, name: sourcePath }));
      await files.rename(sourcePath, aside);
      try {
        if ((await server.run(changesSince(mark, aside))) !== changes)
          throw new Refusal(say('SOURCE_CHANGED_DURING_MOVE'));
        await removePath(aside);
      } catch (error) {
        await files.rename(aside, sourcePath);
        forget(aside);
        throw error;
      }
    },
    /** What still lies there afterwards is taken care of at the next connection. */
    async [Symbol.asyncDispose]() {
      if (copied) {
        const { mark } = copied;
        await files.removeIfThere(mark).then(
          () => forget(mark),
          () => {},
        );
      }
      for (const file of noted.values()) file[Symbol.dispose]();
    },
  };
}

/** Prints how much in a path has a later time than a file. Some may have one that is still to come. */
const changesSince = (mark: string, path: string) =>
  `find ${escapePath(path)} -newer ${escapePath(mark)} | wc -l`;
