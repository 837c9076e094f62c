import { createHash } from 'node:crypto';
import { fchmodSync, fdatasyncSync, fsyncSync, readSync, statfsSync, writeSync } from 'node:fs';
import { basename, join } from 'node:path';
import { LocalTransferError } from '../../class/local_transfer/transfer_error';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { displace } from '../displace';
import type { HeldFile } from '../held_folder';
import { changed, requireContent, requireNode } from '../identity';
import type { Destination } from './destination';
import type { Ledger } from './ledger';
import { type Place, requireInPlace, requireMoved, versionOf } from './place';
import type { FoundNode } from './scan';

const CHUNK_BYTES = 256 * 1024;
/**
 * What has been written goes to the disk in pieces that take about this long. All of it at the end would
 * be minutes of silence on a slow memory stick, whose copy would then look as if it hung.
 */
const FLUSH_MS = 1000;
const FIRST_FLUSH_BYTES = 16 * 1024 * 1024;

/** A file and its copy, which is under a name for the time being. */
export class FileCopy implements Disposable {
  digest = '';

  private constructor(
    private readonly node: FoundNode,
    readonly partName: string,
    private readonly original: HeldFile,
    readonly part: HeldFile,
  ) {}

  static open(node: FoundNode, from: Place, to: Place, partName: string): FileCopy {
    const original = from.folder.open(basename(node.path));
    try {
      requireNode(original.info, node.found.version);
      return new FileCopy(node, partName, original, to.folder.create(partName));
    } catch (error) {
      original[Symbol.dispose]();
      throw error;
    }
  }

  /** Tells of each piece. What it has written isn't on the disk yet. */
  async write(onPiece: (bytes: number) => Promise<void> | void): Promise<void> {
    const { node, original, part } = this;
    this.digest = await copyContent(original, part, onPiece);
    requireNode(original.info, node.found.version);
    if (process.platform !== 'win32')
      fchmodSync(part.descriptor, Number(original.info.mode) & ORDINARY_RIGHTS);
  }

  [Symbol.dispose](): void {
    this.original[Symbol.dispose]();
    this.part[Symbol.dispose]();
  }
}

export interface CopyRequest {
  node: FoundNode;
  from: Place;
  to: Place;
  destination: Destination;
  /** The copy, where it has been written and flushed ahead of its turn. */
  ahead: FileCopy | null;
}

/**
 * Copies a file, proves the copy from the disk, and gives it its name. An older file is replaced whole or
 * not at all. Answers the content's digest.
 */
export async function copyFile(
  { node, from, to, destination, ahead }: CopyRequest,
  ledger: Ledger,
): Promise<string> {
  const { name, existing } = destination;
  const { version, info } = node.found;
  using copy = ahead ?? (await writeCopy(node, from, to, ledger));
  if (ahead) {
    ledger.takeOver(to.path, ahead.partName);
    ledger.completedBytes += Number(info.size);
  }
  const { part, partName, digest } = copy;
  const backupName = existing && (await ledger.workFile(to.path, 'backup'));
  if ((await digestOf(part, ledger)) !== digest) throw changed();

  // From here on nothing waits, so that no cancel comes between the steps.
  const whole = versionOf(part.info);
  requireInPlace(to);
  requireNode(from.folder.lstat(basename(node.path)), version);
  let displaced: string | null = null;
  if (existing && backupName) {
    const old = versionOf(existing);
    requireNode(to.folder.lstat(name), old);
    const requireOld = (found: string) => requireContent(to.folder.lstat(found), old);
    displaced = displace(to.folder, { next: partName, name, aside: backupName, requireOld });
  } else to.folder.rename(partName, name);
  ledger.markPartial(join(to.path, name));
  requireMoved(() => to.folder.lstat(name), whole);
  if (displaced) {
    to.folder.sync();
    to.folder.unlink(displaced);
  }
  return digest;
}

async function writeCopy(node: FoundNode, from: Place, to: Place, ledger: Ledger): Promise<FileCopy> {
  requireSpace(to, node.found.info.size);
  const copy = FileCopy.open(node, from, to, await ledger.workFile(to.path, 'part'));
  try {
    await copy.write((bytes) => {
      ledger.completedBytes += bytes;
      return ledger.breathe();
    });
    fsyncSync(copy.part.descriptor);
    return copy;
  } catch (error) {
    copy[Symbol.dispose]();
    throw error;
  }
}

/** Removes a file that has been copied, when it still is what was copied. */
export async function removeOriginal(
  { node, from, digest }: { node: FoundNode; from: Place; digest: string },
  ledger: Ledger,
): Promise<void> {
  const { folder } = from;
  const { version } = node.found;
  const name = basename(node.path);
  const removedName = await ledger.workFile(from.path, 'source');
  {
    using file = folder.open(name);
    if ((await digestOf(file, ledger)) !== digest) throw changed();
  }
  requireNode(folder.lstat(name), version);
  // Whoever has taken the name in this moment gets it back.
  folder.rename(name, removedName);
  try {
    requireContent(folder.lstat(removedName), version);
    folder.unlink(removedName);
  } catch (error) {
    folder.rename(removedName, name);
    throw error;
  }
  folder.sync();
}

function requireSpace({ folder }: Place, size: bigint): void {
  const { bavail, bsize } = statfsSync(folder.pathTo('.'), { bigint: true });
  if (bavail * bsize < size) throw new LocalTransferError('LOCAL_TRANSFER_NO_SPACE');
}

/** Answers the digest of what it has copied: exactly as much as the file had at first. */
async function copyContent(
  from: HeldFile,
  to: HeldFile,
  onPiece: (bytes: number) => Promise<void> | void,
): Promise<string> {
  const size = Number(from.info.size);
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size));
  const flush = flushing(to.descriptor);
  for (let copied = 0; copied < size; ) {
    const length = readSync(from.descriptor, chunk, 0, Math.min(chunk.length, size - copied), copied);
    if (length === 0) throw changed();
    hash.update(chunk.subarray(0, length));
    for (let done = 0; done < length; ) {
      const written = writeSync(to.descriptor, chunk, done, length - done, copied + done);
      done += written;
      await onPiece(written);
    }
    copied += length;
    flush(length);
  }
  return hash.digest('hex');
}

/** Learns from each piece how much the disk takes in the time. */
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

async function digestOf(file: HeldFile, ledger: Ledger): Promise<string> {
  const hash = createHash('sha256');
  const chunk = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, Number(file.info.size) + 1));
  for (let position = 0; ; ) {
    const length = readSync(file.descriptor, chunk, 0, chunk.length, position);
    if (length === 0) return hash.digest('hex');
    hash.update(chunk.subarray(0, length));
    position += length;
    await ledger.breathe();
  }
}
