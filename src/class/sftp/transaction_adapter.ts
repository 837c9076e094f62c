import { posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { Refusal } from '../../common/errors';
import type { FileBeside } from '../../types/file_beside';
import { type NotedFile, noteBeside } from '../storage/files_beside';
import type { ClipboardOperation } from './clipboard_payload';
import type { TransactionAdapter } from './clipboard_transaction';
import type { OpenServer } from './open_server';
import type { RemoteFiles } from './remote_files';
import { escapePath } from './remote_path';
import { removeTree } from './trees';

/** Names beside a target that may be taken before it gives up. */
const TEMPORARY_NAMES = 8;

/** What copies, moves and pastes within a server need of it. The signal ends a copy that runs. */
export function transactionAdapter(
  files: RemoteFiles,
  server: OpenServer,
  operation: ClipboardOperation,
  signal?: AbortSignal,
): TransactionAdapter & Disposable {
  const noted = new Map<string, NotedFile>();
  const pathExists = async (path: string) => (await files.findItself(path)) !== null;
  const forget = (path: string) => {
    noted.get(path)?.forget();
    noted.delete(path);
  };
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
      throw new Refusal('无法生成不冲突的 SFTP 临时路径');
    },
    // What moves keeps its owner, its rights and its times, also to another disk.
    copyPath: (sourcePath, newPath) => {
      const copy = operation === 'cut' ? 'cp -a --' : 'cp -r --';
      return server.run(`${copy} ${escapePath(sourcePath)} ${escapePath(newPath)}`, { signal });
    },
    async renameNoReplace(path, newPath) {
      await files.rename(path, newPath);
      forget(path);
    },
    async replaceFile(path, targetPath) {
      const [file, target] = await Promise.all([files.lstat(path), files.findItself(targetPath)]);
      if (!file.isFile() || !target?.isFile()) return false;
      const isReplaced = await files.renameOver(path, targetPath);
      if (isReplaced) forget(path);
      return isReplaced;
    },
    pathExists,
    async removePath(path) {
      // Half removed it is nobody's original any more.
      noted.get(path)?.turnInto({ kind: 'copy', path });
      await removeTree(files, server, path);
      forget(path);
    },
    /** What still lies there is taken care of at the next connection. */
    [Symbol.dispose]() {
      for (const file of noted.values()) file[Symbol.dispose]();
    },
  };
}
