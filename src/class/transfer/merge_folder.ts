import { posix } from 'node:path';
import pLimit from 'p-limit';
import type { OpenServer } from '../sftp/open_server';
import type { RemoteFiles } from '../sftp/remote_files';
import type { RemoteStats } from '../sftp/remote_stats';
import { copyInto, findMoreThanRights, replaceName, takeName } from '../sftp/take_place';
import { SftpTransferError } from './errors';
import type { AssertCurrent } from './execution';
import { askInTime, createSftpTransferScanBudget, walkRemoteTree } from './remote_tree';

/** A far server's answers take their time. */
const AT_ONCE = 64;
const OWNER_MAY_WRITE = 0o200;

interface Step {
  from: string;
  to: string;
  attrs: RemoteStats;
  /** What stands there. */
  old: RemoteStats | undefined;
}

/**
 * Gives a folder that has arrived on a server its name. Where one stands already, what is in the new one takes the place
 * of what is in that, name by name, each whole or not at all; owners, rights, second names and access lists stay.
 */
export async function mergeFolder(
  files: RemoteFiles,
  server: OpenServer,
  arrived: string,
  target: string,
  assertCurrent: AssertCurrent,
): Promise<void> {
  // All is looked at before anything changes.
  const [steps, special] = await Promise.all([
    findSteps(files, arrived, target, assertCurrent),
    findMoreThanRights(server, target),
  ]);
  const inTurn = pLimit(AT_ONCE);
  const take = async ({ from, to, attrs, old }: Step) => {
    assertCurrent();
    if (!old) return files.rename(from, to);
    // A file that is protected from its owner is refused below, where it would be written to.
    const isProtected = attrs.uid !== 0 && (old.mode & OWNER_MAY_WRITE) === 0;
    const areFiles = attrs.isFile() && old.isFile();
    const mayRename = !isProtected && !(areFiles && special.has(to));
    const rename = () =>
      areFiles
        ? takeName(files, server, { ...attrs, path: from }, to, old)
        : replaceName(files, server, from, to);
    if (mayRename && (await rename())) return;
    const content = { path: from, size: attrs.size };
    const copied = areFiles && (await copyInto(files, server, content, to, old, target));
    if (copied !== 'done')
      throw new SftpTransferError('SFTP_TRANSFER_PERMISSION', {}, posix.relative(posix.dirname(target), to));
  };
  try {
    await Promise.all(steps.map((step) => inTurn(() => take(step))));
  } finally {
    inTurn.clearQueue();
  }
}

/** A folder that is new moves whole. */
async function findSteps(
  files: RemoteFiles,
  arrived: string,
  target: string,
  assertCurrent: AssertCurrent,
): Promise<Step[]> {
  const budget = createSftpTransferScanBudget();
  const ask = askInTime(budget, assertCurrent);
  const listTree = async (root: string) => {
    const found = new Map<string, RemoteStats>();
    await walkRemoteTree(files, root, ask, budget, ({ inTree, attrs }) => void found.set(inTree, attrs));
    return found;
  };
  const [fresh, present] = await Promise.all([listTree(arrived), listTree(target)]);
  const steps: Step[] = [];
  const isBelowNew = (path: string) => {
    const parent = path.slice(0, path.lastIndexOf('/'));
    return path.includes('/') && !present.has(parent);
  };
  for (const [path, attrs] of fresh) {
    const old = present.get(path);
    const isFolder = attrs.isDirectory();
    if (old && old.isDirectory() !== isFolder) {
      throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH', {}, `${posix.basename(target)}/${path}`);
    }
    if ((old && isFolder) || isBelowNew(path)) continue;
    steps.push({ from: `${arrived}/${path}`, to: `${target}/${path}`, attrs, old });
  }
  return steps;
}
