import { fchmodSync, fstatSync, fsyncSync, ftruncateSync, readSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { newBesideName } from '../common/beside_name';
import { ALL_RIGHTS } from '../common/file_rights';
import { LocalError } from '../local/local_error';
import type { BesideNotes } from './beside_notes';
import { changed } from './identity';
import { unlessRefused } from './node_facts';

const PIECE_BYTES = 1024 * 1024;

export interface Overwriting {
  /** Open files: the new content, and the old file that gets it. */
  from: number;
  to: number;
  /** Path of the old file. */
  path: string;
  /** Gives the new content another name in the old one's folder. */
  putBeside(name: string): void;
  remove(name: string): void;
}

/**
 * Gives a file the content of another one. It stays the same file, with its other names, its owner, and all else that
 * belongs to it. Should this be cut off, the program brings it to its end, if need be the next time that it starts.
 */
export async function writeOver(
  { from, to, path, putBeside, remove }: Overwriting,
  beside: BesideNotes,
  breathe: () => Promise<void>,
): Promise<void> {
  const name = newBesideName();
  const content = join(dirname(path), name);
  await beside.note({ kind: 'content', path: content, into: path, size: fstatSync(from).size });
  putBeside(name);
  try {
    await writeInto(from, to, breathe);
  } catch (error) {
    // The new content is still needed to finish the file.
    if (error instanceof HalfWritten) throw error;
    remove(name);
    beside.forget(content);
    throw error;
  }
  remove(name);
  beside.forget(content);
}

class HalfWritten extends LocalError {
  constructor() {
    super('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

/** Writes the part first that needs new room, so that a full disk costs nothing of the old content. */
export async function writeInto(from: number, to: number, breathe: () => Promise<void>): Promise<void> {
  const { size } = fstatSync(from);
  const { size: oldSize, mode } = fstatSync(to);
  try {
    await copyPart(from, to, { start: oldSize, end: size }, breathe);
    fsyncSync(to);
  } catch (error) {
    ftruncateSync(to, oldSize);
    throw error;
  }
  try {
    await copyPart(from, to, { start: 0, end: Math.min(size, oldSize) }, breathe);
    ftruncateSync(to, size);
    // The system takes special rights from a file that is written to. Only its owner can give them back.
    unlessRefused(() => fchmodSync(to, mode & ALL_RIGHTS));
    fsyncSync(to);
  } catch {
    throw new HalfWritten();
  }
}

async function copyPart(
  from: number,
  to: number,
  { start, end }: { start: number; end: number },
  breathe: () => Promise<void>,
): Promise<void> {
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  for (let at = start; at < end; await breathe()) {
    const length = readSync(from, piece, 0, Math.min(PIECE_BYTES, end - at), at);
    if (length === 0) throw changed();
    for (let done = 0; done < length; ) done += writeSync(to, piece, done, length - done, at + done);
    at += length;
  }
}
