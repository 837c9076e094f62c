/*
 * Compares a local folder with the remote folder in its place, and gathers the folders both have
 * and the rights and owners of remote files that share a path with a local file. The walk begins
 * at the top, and each shared folder adds its path to the list that feeds it.
 */
import { readdir } from 'node:fs/promises';
import { basename, join, posix } from 'node:path';
import { systemPath, textOfPath } from '../../common/byte_names';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import type { RemoteFiles } from '../sftp/remote_files';
import type { AssertCurrent } from './execution';
import { askInTime, createSftpTransferScanBudget, inParallel, readRemoteDirectory } from './remote_tree';

/** What an uploaded folder finds in its place, by paths that begin with the folder's own name. */
export interface ReplacedEntries {
  folders: string[];
  files: Record<string, FileOwner>;
}

export type FileOwner = [rights: number, uid: number, gid: number];

/** Walks only through folders that both sides have. */
export async function findReplacedEntries(
  files: RemoteFiles,
  sourcePath: string,
  targetPath: string,
  assertCurrent: AssertCurrent,
): Promise<ReplacedEntries> {
  const budget = createSftpTransferScanBudget();
  const ask = askInTime(budget, assertCurrent);
  const top = basename(sourcePath);
  const replaced: ReplacedEntries = { folders: [top], files: {} };

  async function visit(inTree: string): Promise<void> {
    const folder = systemPath(join(sourcePath, inTree));
    const entries = await readdir(folder, { withFileTypes: true, encoding: 'buffer' });
    const here = new Map(entries.map((entry) => [textOfPath(entry.name), entry]));
    for await (const page of readRemoteDirectory(files, posix.join(targetPath, inTree), ask, budget)) {
      for (const { filename, attrs } of page) {
        // Results carry the top folder's name, the waiting list doesn't: with top "a", inTree "b"
        // and filename "c", the result is "a/b/c" but "b/c" waits.
        const path = posix.join(top, inTree, filename);
        // A name that is a folder on one side and a file on the other, or a link on either, is
        // left out.
        if (attrs.isDirectory() && here.get(filename)?.isDirectory()) {
          replaced.folders.push(path);
          waiting.push(posix.join(inTree, filename));
        } else if (attrs.isFile() && here.get(filename)?.isFile()) {
          replaced.files[path] = [attrs.mode & ORDINARY_RIGHTS, attrs.uid, attrs.gid];
        }
      }
    }
  }

  // The empty path is the top itself. inParallel takes from this same array while visit adds to
  // it.
  const waiting = [''];
  await inParallel(waiting, visit);
  return replaced;
}
