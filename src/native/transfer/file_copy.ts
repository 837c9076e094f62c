import { createHash } from 'node:crypto';
import {
  type BigIntStats,
  fdatasyncSync,
  fsyncSync,
  ftruncateSync,
  futimesSync,
  readSync,
  writeSync,
} from 'node:fs';
import { basename } from 'node:path';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import type { HeldFile, HeldFolder } from '../held_folder';
import { changed } from '../identity';
import { unlessRefused } from '../node_facts';
import type { Ledger } from './ledger';
import type { TransferRequest } from './messages';
import type { FoundNode } from './scan';
import type { TransferFolder } from './transfer_folder';

const CHUNK_BYTES = 256 * 1024;
/** Holes from this size on are kept. Smaller ones cost more calls than they save room. */
const HOLE_BYTES = 64 * 1024;
const HOLE = Buffer.alloc(HOLE_BYTES);
/**
 * What has been written goes to the disk in pieces that take about this long. All of it at the end would
 * be minutes of silence on a slow memory stick, whose copy would then look as if it hung.
 */
const FLUSH_MS = 1000;
const FIRST_FLUSH_BYTES = 16 * 1024 * 1024;

const NS_IN_S = 1e9;

type Operation = TransferRequest['operation'];

/** A file and its copy, which lies in a private folder until it gets its name. */
export class FileCopy implements Disposable {
  digest = '';
  /** The file as it was when it was opened: a log that grows is copied up to there. */
  readonly first: BigIntStats;

  private constructor(
    readonly name: string,
    private readonly work: HeldFolder,
    private readonly original: HeldFile,
    readonly part: HeldFile,
  ) {
    this.first = original.info;
  }

  static open(node: FoundNode, from: TransferFolder, work: HeldFolder, name: string): FileCopy {
    const original = from.folder.open(basename(node.path));
    try {
      if (!original.info.isFile()) throw changed();
      return new FileCopy(name, work, original, work.create(name));
    } catch (error) {
      original[Symbol.dispose]();
      throw error;
    }
  }

  /**
   * Copies the content, and calls `onPiece` after each piece. What is written isn't on the disk yet. A move
   * also keeps all else that belongs to the file, as far as the other disk can hold it.
   */
  async write(operation: Operation, onPiece: (bytes: number) => Promise<void> | void): Promise<void> {
    const { original, part, first } = this;
    this.digest = await copyContent(original, part, Number(first.size), onPiece);
    if (operation === 'move') part.keepFactsOf(original, first);
    else {
      part.setRights(Number(first.mode) & ORDINARY_RIGHTS);
      this.giveTimesTo(part);
    }
  }

  /** Gives a file the times of the original, as far as its disk and its owner let this user do that. */
  giveTimesTo({ descriptor }: HeldFile): void {
    const { atimeNs, mtimeNs } = this.first;
    unlessRefused(() => futimesSync(descriptor, Number(atimeNs) / NS_IN_S, Number(mtimeNs) / NS_IN_S));
  }

  flush(): void {
    fsyncSync(this.part.descriptor);
  }

  /**
   * Called before the copy gets its name: all that was copied must still be there. For a move, the file must
   * also not have grown, because a move deletes nothing that isn't copied.
   */
  async requireSource(
    from: TransferFolder,
    name: string,
    operation: Operation,
    ledger: Ledger,
  ): Promise<void> {
    const { original, first } = this;
    const now = from.folder.lstat(name);
    if (now.ino !== first.ino) throw changed();
    if (now.ctimeNs === first.ctimeNs && now.mtimeNs === first.mtimeNs && now.size === first.size) return;
    if (now.size < first.size || (now.size > first.size && operation === 'move')) throw changed();
    if ((await digestOf(original, ledger, Number(first.size))) !== this.digest) throw changed();
  }

  async requireWhole(ledger: Ledger): Promise<void> {
    if ((await digestOf(this.part, ledger)) !== this.digest) throw changed();
  }

  /**
   * Deletes what lies under the copy's name in the private folder, even if that is the file that the copy has
   * replaced.
   */
  [Symbol.dispose](): void {
    this.original[Symbol.dispose]();
    this.part[Symbol.dispose]();
    try {
      this.work.unlink(this.name);
    } catch {
      // The copy has got its final name.
    }
  }
}

/** Copies the content, and gives the digest of what was copied. */
async function copyContent(
  from: HeldFile,
  to: HeldFile,
  size: number,
  onPiece: (bytes: number) => Promise<void> | void,
): Promise<string> {
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size));
  const flush = flushing(to.descriptor);
  for (let copied = 0; copied < size; ) {
    const length = readSync(from.descriptor, chunk, 0, Math.min(chunk.length, size - copied), copied);
    if (length === 0) throw changed();
    hash.update(chunk.subarray(0, length));
    for (let done = 0; done < length; ) {
      const block = chunk.subarray(done, Math.min(done + HOLE_BYTES, length));
      // Blocks of zeros aren't written: a disk image is mostly holes, and would else fill a disk that it fits
      // on.
      const written = block.equals(HOLE.subarray(0, block.length))
        ? block.length
        : writeSync(to.descriptor, block, 0, block.length, copied + done);
      done += written;
      await onPiece(written);
    }
    copied += length;
    flush(length);
  }
  ftruncateSync(to.descriptor, size);
  return hash.digest('hex');
}

/** Learns from each flush how much the disk takes in `FLUSH_MS`, and flushes again after that much. */
function flushing(file: number): (written: number) => void {
  let waiting = 0;
  let limit = FIRST_FLUSH_BYTES;
  return (written) => {
    waiting += written;
    if (waiting < limit) return;
    const start = performance.now();
    fdatasyncSync(file);
    limit = Math.max(CHUNK_BYTES, (waiting * FLUSH_MS) / (performance.now() - start));
    waiting = 0;
  };
}

/** The digest of the file's first `size` bytes, or of as many as there are. */
export async function digestOf(
  file: HeldFile,
  ledger: Ledger,
  size = Number.POSITIVE_INFINITY,
): Promise<string> {
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, Number(file.info.size) + 1));
  for (let position = 0; ; ) {
    const length = readSync(file.descriptor, chunk, 0, Math.min(chunk.length, size - position), position);
    if (length === 0) return hash.digest('hex');
    hash.update(chunk.subarray(0, length));
    position += length;
    await ledger.breathe();
  }
}
