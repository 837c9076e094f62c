/*
 * Copies a folder from a server to this machine in two steps. `listRemoteTree` gathers a flat
 * list, parents first, and tests each name in it by the rules of this platform. `fetchTree` takes
 * that list, makes the folders, fills the files through the caller's `fetchFile` and adds the
 * links at the end. Entries whose path inside the tree is in `left` are passed over.
 */
import { chmod, mkdir, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { eachAtOnce } from '../../common/each_at_once';
import { FETCHED_RIGHTS } from '../../common/file_rights';
import { isLocalName } from '../local/path';
import type { RemoteFiles } from '../server/remote_files';
import type { AssertCurrent } from './execution';
import { type TreeEntry, walkRemoteTree } from './remote_tree';
import { refuseUnsafe } from './tree_stamp';

/** Each waits for several answers, and holds a file open here. */
const FILES_AT_ONCE = 8;

/** A folder comes before what is in it. */
export async function listRemoteTree(
  files: RemoteFiles,
  root: string,
  assertCurrent: AssertCurrent,
): Promise<TreeEntry[]> {
  const entries: TreeEntry[] = [];
  await walkRemoteTree(files, root, assertCurrent, (entry) => {
    if (!entry.inTree.split('/').every((name) => isLocalName(name, process.platform))) refuseUnsafe();
    entries.push(entry);
  });
  return entries;
}

/** Fetches a folder file by file. What an earlier attempt has left whole stays. */
export async function fetchTree(
  files: RemoteFiles,
  entries: TreeEntry[],
  target: string,
  left: ReadonlySet<string>,
  fetchFile: (entry: TreeEntry, localPath: string) => Promise<void>,
): Promise<void> {
  const pathOf = ({ inTree }: TreeEntry) => join(target, inTree);
  // The empty path in `left` stands for the target folder itself. If it isn't there, the folder
  // must not exist yet, or `mkdir` fails.
  if (!left.has('')) await mkdir(systemPath(target), { mode: 0o700 });
  const missing = entries.filter(({ inTree }) => !left.has(inTree));
  // One at a time and in list order, since a subfolder can't be made before its parent.
  for (const entry of missing.filter(({ attrs }) => attrs.isDirectory()))
    await mkdir(systemPath(pathOf(entry)));
  const fetch = async (entry: TreeEntry) => {
    const { mode, mtime } = entry.attrs;
    await fetchFile(entry, pathOf(entry));
    await chmod(systemPath(pathOf(entry)), mode & FETCHED_RIGHTS);
    // The time comes after the content, because writing the file would change it again.
    await utimes(systemPath(pathOf(entry)), mtime, mtime);
  };
  const all = missing.filter(({ attrs }) => attrs.isFile());
  await eachAtOnce(all, FILES_AT_ONCE, fetch);
  // Last, so that nothing is written through one.
  for (const entry of missing) {
    if (entry.attrs.isFile() || entry.attrs.isDirectory()) continue;
    if (!entry.attrs.isSymbolicLink()) refuseUnsafe();
    await symlink(systemPath(await files.readLink(entry.path)), systemPath(pathOf(entry)));
  }
}
