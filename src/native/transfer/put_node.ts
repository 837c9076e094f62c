import { type BigIntStats, readlinkSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { roomIn } from '../../common/disk_room';
import { ALL_RIGHTS } from '../../common/file_rights';
import { LocalTransferError } from '../../local/transfer_error';
import type { HoldFolder } from '../held_folder';
import { changed, type NodeVersion, requireContent, requireNode } from '../identity';
import { type Overwriting, writeOver } from '../write_over';
import type { Destination } from './destination';
import { FileCopy } from './file_copy';
import type { Ledger } from './ledger';
import type { TransferRequest } from './messages';
import { bytesOnDisk } from './other_disk';
import { putUnderName, removeMoved } from './put_under_name';
import type { FoundNode } from './scan';
import { nodeKey, requireInPlace, TransferFolder, versionOf, type Workplace } from './transfer_folder';

export interface PutRequest {
  node: FoundNode;
  from: Workplace;
  to: Workplace;
  destination: Destination;
}

const NS_IN_MS = 1_000_000n;
/** After this time, a change is on the disk for sure. It is twice as long as Linux lets a change wait. */
const LONGEST_UNWRITTEN_MS = 60_000;
/** A file may have changed this much later than its disk says. */
const CLOCK_STEP_MS = 20;

/** The copy of a file that has several names. On the other disk it gets all of them, too. */
interface SharedCopy {
  folder: string;
  name: string;
  copy: NodeVersion;
  original: BigIntStats;
}

/** Copies and moves single files and links. */
export class NodePutter {
  /** Each of these copies, under the `nodeKey` of its original. */
  readonly #shared = new Map<string, SharedCopy>();
  /** All that had changed on the target's disk before this time is durable. */
  #flushedAt = 0;

  constructor(
    private readonly hold: HoldFolder,
    private readonly operation: TransferRequest['operation'],
    private readonly ledger: Ledger,
  ) {}

  /** `ahead` is the copy, if one has been written and flushed ahead of the file's turn. */
  async putFile(request: PutRequest, ahead: FileCopy | null): Promise<void> {
    const { node, from, to, destination } = request;
    const { ledger, operation } = this;
    const { name, existing } = destination;
    // This makes the private folder. If it is refused, that is known before anything is copied.
    if (operation === 'move') await from.work();
    if ((await this.#putItself(request)) || (await this.#putOtherName(request))) return;
    using copy = ahead ?? (await this.#copy(request));
    const { first, part } = copy;
    if (ahead) {
      this.#recount(node, ahead);
      ledger.completedBytes += Number(first.size);
    }
    const takesName = !existing || becomesLike(copy, to, name, existing);
    if (!ahead) copy.flush();
    await copy.requireWhole(ledger);
    await copy.requireSource(from, basename(node.path), operation, ledger);
    if (takesName) await putUnderName(to, copy.name, destination);
    else await this.#writeOver(copy, to, name, existing);
    ledger.markPartial(join(to.path, name));
    const { ino } = takesName ? part.info : existing;
    const put = to.folder.lstat(name);
    if (put.ino !== ino || put.size !== first.size) throw unknown();
    if (operation === 'copy') return;
    if (first.nlink > 1n) {
      const shared = { folder: to.path, name, copy: versionOf(put), original: first };
      this.#shared.set(nodeKey(first), shared);
    }
    await removeOriginal(request, first, put);
  }

  /** Makes the link anew, since it has no content that could be half there. */
  async putLink(request: PutRequest): Promise<void> {
    const { node, from, to, destination } = request;
    const { info } = node.found;
    const text = readlinkSync(from.folder.pathTo(basename(node.path)), 'buffer');
    const work = await to.work();
    const part = to.newName();
    symlinkSync(text, work.pathTo(part));
    if (this.operation === 'move') work.keepLinkFacts(part, info);
    await putUnderName(to, part, destination);
    this.ledger.markPartial(join(to.path, destination.name));
    if (this.operation === 'move') await removeOriginal(request, info, to.folder.lstat(destination.name));
  }

  /**
   * In a move on one disk, puts the file itself in the place of an older one. False when it has to be copied,
   * because the two have different owners or one of them has several names.
   */
  async #putItself({ node, from, to, destination }: PutRequest): Promise<boolean> {
    const { name, existing } = destination;
    const { info } = node.found;
    const isOneDisk = this.operation === 'move' && from.info.dev === to.info.dev;
    if (!isOneDisk || !existing?.isFile() || existing.nlink > 1n || info.nlink > 1n) return false;
    if (existing.uid !== info.uid || existing.gid !== info.gid) return false;
    // Where only single files can be flushed, a copy takes no longer.
    if (!to.folder.syncDisk) return false;
    const original = basename(node.path);
    const changedMs = Number(from.folder.lstat(original).ctimeNs / NS_IN_MS);
    const work = await to.work();
    const part = to.newName();
    try {
      from.folder.link(original, part, work);
    } catch {
      // Some disks know no second names.
      return false;
    }
    using file = work.open(part);
    const { ino, mode, size } = file.info;
    // Older changes have been written to the disk by the system itself.
    const now = Date.now();
    if (changedMs > Math.max(now - LONGEST_UNWRITTEN_MS, this.#flushedAt - CLOCK_STEP_MS)) {
      to.folder.syncDisk();
      this.#flushedAt = now;
    }
    try {
      using old = to.folder.open(name);
      if (!file.becomeLike(old)) throw changed();
      await putUnderName(to, part, destination, { isOneDisk });
    } catch (error) {
      file.setRights(Number(mode) & ALL_RIGHTS);
      throw error;
    }
    this.ledger.markPartial(join(to.path, name));
    this.ledger.completedBytes += Number(size);
    await removeMoved(from, original, versionOf(file.info), () => {
      requireInPlace(to);
      if (to.folder.lstat(name).ino !== ino) throw changed();
    });
    return true;
  }

  /**
   * Gives a name to the copy that was made of the same file under another name. False when the file has to be
   * copied.
   */
  async #putOtherName(request: PutRequest): Promise<boolean> {
    const { node, from, to, destination } = request;
    const shared = this.#shared.get(nodeKey(node.found.info));
    if (!shared || destination.existing) return false;
    const { folder, name, copy, original } = shared;
    try {
      using parent = TransferFolder.at(this.hold, folder);
      requireContent(from.folder.lstat(basename(node.path)), versionOf(original));
      requireContent(parent.folder.lstat(name), copy);
      parent.folder.link(name, destination.name, to.folder);
    } catch {
      return false;
    }
    this.ledger.markPartial(join(to.path, destination.name));
    this.ledger.completedBytes += Number(node.found.info.size);
    await removeOriginal(request, original, to.folder.lstat(destination.name));
    return true;
  }

  /** Writes into the old file, which has other names, or an owner whom this user can't give to the copy. */
  async #writeOver(copy: FileCopy, to: Workplace, name: string, existing: BigIntStats): Promise<void> {
    const { folder, path } = to;
    const work = await to.work();
    using old = folder.openToWrite(name);
    requireInPlace(to);
    requireNode(old.info, versionOf(existing));
    const files: Overwriting = {
      from: copy.part.descriptor,
      to: old.descriptor,
      path: join(path, name),
      putBeside: (beside) => work.rename(copy.name, beside, folder),
      remove: (beside) => folder.unlink(beside),
    };
    await writeOver(files, this.ledger.beside, () => this.ledger.tellIfDue());
    copy.giveTimesTo(old);
  }

  /** Corrects the total, since the file may have become longer or shorter after it was counted. */
  #recount({ found }: FoundNode, { first }: FileCopy): void {
    this.ledger.changeTotal(Number(first.size - found.info.size));
  }

  async #copy({ node, from, to }: PutRequest): Promise<FileCopy> {
    const { ledger } = this;
    const room = roomIn(to.folder.pathTo('.'));
    if (room && room.freeBlocks * room.blockSize < bytesOnDisk(node.found.info))
      throw new LocalTransferError('LOCAL_TRANSFER_NO_SPACE');
    const copy = FileCopy.open(node, from, await to.work(), to.newName());
    try {
      this.#recount(node, copy);
      await copy.write(this.operation, (bytes) => {
        ledger.completedBytes += bytes;
        return ledger.breathe();
      });
      return copy;
    } catch (error) {
      copy[Symbol.dispose]();
      throw error;
    }
  }
}

/**
 * Gives the copy the owner, rights and attributes of the old file. False when that has several names, or this
 * user may not give the copy the same owner.
 */
function becomesLike(copy: FileCopy, to: Workplace, name: string, existing: BigIntStats): boolean {
  if (existing.nlink > 1n) return false;
  using old = to.folder.open(name);
  return copy.part.becomeLike(old);
}

/** Removes what has been moved. Looks at its copy first, so that there always is one of them. */
async function removeOriginal(
  { node, from, to, destination }: PutRequest,
  original: BigIntStats,
  put: BigIntStats,
): Promise<void> {
  to.folder.sync();
  await removeMoved(from, basename(node.path), versionOf(original), () => {
    requireInPlace(to);
    requireContent(to.folder.lstat(destination.name), versionOf(put));
  });
}

const unknown = () => new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
