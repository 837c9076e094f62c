/** Whether a folder can go to another disk with all that is in it. */
import { lstatSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { roomIn } from '../../common/disk_room';
import type { LocalTransferErrorCode } from '../../local/transfer_error';
import type { LocalTransferConflictPolicy } from '../../types/local_transfer';
import { tryDisk, type Unfit } from '../unfit';
import type { Ledger } from './ledger';
import { flat, type SourceNode } from './scan';
import { nodeKey, type Workplace } from './transfer_folder';

/**
 * The unit in which every system counts how much of its disk a file takes. A file with holes takes less than
 * it holds.
 */
const BLOCK_BYTES = 512n;

const CODES: Record<Unfit, LocalTransferErrorCode> = {
  'name refused': 'LOCAL_TRANSFER_NAME_REFUSED',
  'names alike': 'LOCAL_TRANSFER_NAMES_ALIKE',
  'links refused': 'LOCAL_TRANSFER_LINK_REFUSED',
  'too large': 'LOCAL_TRANSFER_FILE_TOO_LARGE',
};

/** How much of its disk a file takes. */
export const bytesOnDisk = ({ size, blocks }: { size: bigint; blocks: bigint }): bigint =>
  blocks * BLOCK_BYTES < size ? blocks * BLOCK_BYTES : size;

/** Notes with each node why it can't lie on the other disk, if it can't. */
export async function noteUnfit(tops: SourceNode[], to: Workplace, ledger: Ledger): Promise<void> {
  const work = await to.work();
  const reasonAgainst = tryDisk((name) => work.pathTo(name));
  for (const top of tops) {
    const above = join(top.path, '..');
    for (const node of flat(top)) {
      await ledger.breathe();
      const info = node.found?.info;
      if (!info || node.errorCode) continue;
      const inTree = relative(above, node.path).replaceAll(sep, '/');
      const kind = info.isSymbolicLink() ? 'link' : info.isFile() ? 'file' : 'directory';
      const reason = reasonAgainst({ inTree, kind, size: Number(info.size) });
      if (reason) node.errorCode = CODES[reason];
    }
  }
}

/**
 * Whether a folder has room for some nodes with all that is in them, under these names. The room of what they
 * replace counts as free. What may stay instead needs none.
 */
export function hasRoom(
  tops: { node: SourceNode; name: string }[],
  to: Workplace,
  policy: LocalTransferConflictPolicy = 'overwrite',
): boolean {
  const room = roomIn(to.folder.pathTo('.'));
  if (!room) return true;
  const blocks = (bytes: bigint) => (bytes + room.blockSize - 1n) / room.blockSize;
  const counted = new Set<string>();
  let needed = 0n;
  for (const { node, name } of tops) {
    for (const { path, found } of flat(node)) {
      if (!found || counted.has(nodeKey(found.info))) continue;
      counted.add(nodeKey(found.info));
      const target = join(to.path, name, relative(node.path, path));
      // Beside what has the name, a copy takes room of its own.
      const isBeside = policy === 'keep-both' || (policy !== 'skip' && target === path);
      const find = () => lstatSync(systemPath(target), { bigint: true, throwIfNoEntry: false });
      const old = isBeside ? undefined : find();
      if (old && policy !== 'overwrite') continue;
      needed += found.info.isFile() ? blocks(bytesOnDisk(found.info)) : old ? 0n : 1n;
      if (old?.isFile()) needed -= blocks(bytesOnDisk(old));
    }
  }
  return needed <= room.freeBlocks;
}
