/**
 * This has never been run on Windows. The recycle bin takes whatever file has the name at that moment, so the
 * file first gets a name that nobody else knows.
 */

import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { requireHandle } from '../../common/common';
import { sha256 } from '../../common/digest';
import { LocalError } from '../../local/local_error';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import type { LocalDirectoryIdentity, LocalSearchDirectoryAccess } from '../../types/local_pinned_directory';
import { lookAtNode, renameLocalFileNoReplace } from './native_changes';
import { withLocalSearchDirectory } from './pinned_directory';
import type { FileToTrash, TrashCall } from './trash';

/**
 * Putting the file back has its own time limit, because the caller's signal may already be aborted
 * by then.
 */
const RESTORE_MS = 5000;
/**
 * A signal that never fires, since the folder and the file must be held until the file is in the recycle bin
 * or back.
 */
const UNSTOPPED = new AbortController().signal;

/**
 * Guard, look, rename, second content check and recycle bin follow in this order while the folder
 * is held. A failure before the rename leaves the file under its own name; one after it goes
 * through `restore`.
 */
export async function trashOnWindows(
  { path, root, expected, digest }: FileToTrash,
  { signal, check, onMove }: TrashCall,
): Promise<void> {
  const staged = join(dirname(path), `.kv-agent-trash-${randomUUID()}`);
  const rootInfo = infoOf(root.device, root.inode);
  await withLocalSearchDirectory('win32', root.path, rootInfo, dirname(path), UNSTOPPED, async (folder) => {
    if (!folder.guardReadOnlyFile) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
    await folder.guardReadOnlyFile(basename(path), infoOf(expected.device, expected.inode), digest);
    const { identity } = await lookAtNode(path, signal);
    if (identity.inode !== expected.inode || identity.changedNs !== expected.changedNs) throw changed();
    await check();
    // Told before the rename, so that the caller knows the new name even if the rename fails
    // halfway.
    onMove(staged);
    await renameLocalFileNoReplace(path, staged, 'win32', signal, identity);
    try {
      // The content could still change between the guard and the rename, so it is compared again
      // under the new name.
      await requireContent(folder, staged, identity, digest);
      await check();
      await requireHandle('shell').moveToRecycleBin(staged);
    } catch {
      // A changed file or a rejected `check` ends up here too. If `restore` throws, its error
      // replaces the one below and `onMove(null)` is skipped, so the staged name stays the last
      // place the caller heard of.
      await restore(folder, staged, path, identity, digest);
      onMove(null);
      throw new LocalError(signal.aborted ? 'LOCAL_OPERATION_CANCELED' : 'LOCAL_TRASH_UNAVAILABLE');
    }
  });
}

async function restore(
  folder: LocalSearchDirectoryAccess,
  staged: string,
  path: string,
  expected: LocalFileNativeIdentity,
  digest: string,
): Promise<void> {
  try {
    const limit = AbortSignal.timeout(RESTORE_MS);
    await requireContent(folder, staged, expected, digest);
    // Looked at afresh, since the first rename can alter the change time and the earlier identity
    // might no longer fit.
    const { identity } = await lookAtNode(staged, limit);
    await renameLocalFileNoReplace(staged, path, 'win32', limit, identity);
  } catch {
    throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

async function requireContent(
  folder: LocalSearchDirectoryAccess,
  path: string,
  { inode, size }: LocalFileNativeIdentity,
  digest: string,
): Promise<void> {
  const file = await folder.open(basename(path));
  try {
    const info = await file.stat();
    const bytes = Buffer.alloc(Number(size));
    const { bytesRead } = await file.read(bytes, 0, bytes.length, 0);
    // The change time is left out, because a rename can alter it. A short read counts as a change:
    // size "5" with 3 bytes read fails.
    const isSame = String(info.ino) === inode && String(info.size) === size && bytesRead === bytes.length;
    if (!isSame || sha256(bytes) !== digest) throw changed();
  } finally {
    await file.close();
  }
}

const infoOf = (device: string, inode: string): LocalDirectoryIdentity => ({
  dev: BigInt(device),
  ino: BigInt(inode),
  mode: 0n,
});

const changed = () => new LocalError('LOCAL_FILE_CHANGED');
