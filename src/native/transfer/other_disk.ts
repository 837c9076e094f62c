/** What of a folder another disk can't hold: a memory stick knows no links, and not every name. */
import { lstatSync, statfsSync, symlinkSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { LocalTransferErrorCode } from '../../class/local_transfer/transfer_error';
import { holdsBytes, systemPath } from '../../common/byte_names';
import type { Ledger } from './ledger';
import { nodeKey, type Workplace } from './place';
import { type FoundNode, flat, type SourceNode } from './scan';

/** In which every system counts what a file takes on its disk; one with holes takes less than it holds. */
const BLOCK_BYTES = 512n;
/** Some disk or other refuses a name that holds one of these, ends with one, or is this long. */
const ODD_NAME = /["*:<>?\\|]|[ .]$/;
const LONG_NAME_BYTES = 140;
/** By this Linux knows the older kind of memory sticks. */
const FAT = 0x4d44n;
const MOST_BYTES_ON_FAT = 4n * 1024n ** 3n - 1n;

/** How much of its disk a file takes. */
export const bytesOnDisk = ({ size, blocks }: { size: bigint; blocks: bigint }): bigint =>
  blocks * BLOCK_BYTES < size ? blocks * BLOCK_BYTES : size;

/** Notes with each node of a folder why it can't lie in another one, which is on another disk. */
export async function noteUnfit(top: FoundNode, to: Workplace, ledger: Ledger): Promise<void> {
  const work = await to.work();
  const canHave = (name: string, make: () => void) => {
    try {
      make();
      work.unlink(name);
      return true;
    } catch {
      return false;
    }
  };
  const canHaveFile = (name: string) => canHave(name, () => work.create(name)[Symbol.dispose]());
  // Of a disk that takes nothing at all, the first file says what is wrong.
  if (!canHaveFile(to.newName())) return;
  const link = to.newName();
  const canHaveLinks = canHave(link, () => symlinkSync('.', work.pathTo(link)));
  const ignoresCase = await to.ignoresCase();
  const isFat = statfsSync(to.folder.pathTo('.'), { bigint: true }).type === FAT;
  const names = new Set<string>();
  const reasonAgainst = ({ path, found }: SourceNode): LocalTransferErrorCode | null => {
    const name = basename(path);
    const isOdd = ODD_NAME.test(name) || holdsBytes(name) || Buffer.byteLength(name) > LONG_NAME_BYTES;
    if (isOdd && !canHaveFile(name)) return 'LOCAL_TRANSFER_NAME_REFUSED';
    const alike = join(dirname(path), name.toLowerCase());
    if (ignoresCase && names.has(alike)) return 'LOCAL_TRANSFER_NAMES_ALIKE';
    names.add(alike);
    if (found?.info.isSymbolicLink() && !canHaveLinks) return 'LOCAL_TRANSFER_LINK_REFUSED';
    const isTooLarge = isFat && found?.info.isFile() && found.info.size > MOST_BYTES_ON_FAT;
    return isTooLarge ? 'LOCAL_TRANSFER_FILE_TOO_LARGE' : null;
  };
  for (const node of flat(top)) {
    await ledger.breathe();
    node.errorCode ??= reasonAgainst(node);
  }
}

/** Whether a folder has room for all that is in another one. What it replaces of that goes. */
export function hasRoom(top: FoundNode, to: Workplace, name: string): boolean {
  const { bavail, bsize } = statfsSync(to.folder.pathTo('.'), { bigint: true });
  const counted = new Set<string>();
  let needed = 0n;
  for (const { path, found } of flat(top)) {
    if (!found || counted.has(nodeKey(found.info))) continue;
    counted.add(nodeKey(found.info));
    const target = systemPath(join(to.path, name, relative(top.path, path)));
    const old = lstatSync(target, { bigint: true, throwIfNoEntry: false });
    const blocks = (bytes: bigint) => (bytes + bsize - 1n) / bsize;
    needed += found.info.isFile() ? blocks(bytesOnDisk(found.info)) : old ? 0n : 1n;
    if (old?.isFile()) needed -= blocks(bytesOnDisk(old));
  }
  return needed <= bavail;
}
