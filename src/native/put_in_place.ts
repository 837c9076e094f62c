import {
  accessSync,
  chmodSync,
  chownSync,
  closeSync,
  constants,
  ftruncateSync,
  linkSync,
  lstatSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  unlinkSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { SftpTransferError } from '../class/transfer/errors';
import { systemPath } from '../common/byte_names';
import { entriesIn } from './names';

export interface PutRequest {
  /** A file or folder that is whole, on the target's own disk. */
  arrived: string;
  /** Links on the way are followed; one at its end is replaced itself. */
  target: string;
  /** Without it, what stands at the target stays, and the call fails with "EEXIST". */
  overwrite: boolean;
}

/** Gives one open file exactly the attributes of another, where the system has such. */
type CopyAttributes = (from: number, to: number) => void;

const PIECE_BYTES = 1024 * 1024;
const RIGHTS = 0o7777;

/**
 * Gives what has arrived its name. A file that stands there is replaced whole or not at all, and keeps its owner, its
 * rights and its attributes; a folder is merged into, file by file.
 */
export function putInPlace({ arrived, target, overwrite }: PutRequest, copyAttributes: CopyAttributes): void {
  const old = lookUp(target);
  if (old && !overwrite) throw taken();
  // All is looked at before anything changes.
  const steps = [...stepsOf(arrived, target, old)];
  for (const step of steps) {
    if (!step.old) nameNew(step.arrived, step.target);
    else if (step.old.isFile()) replaceFile(step.arrived, step.target, step.old, copyAttributes);
    else renameSync(systemPath(step.arrived), systemPath(step.target));
  }
}

interface Step {
  arrived: string;
  target: string;
  old: Stats | null;
}

/** A folder that is new moves whole. */
function* stepsOf(arrived: string, target: string, old: Stats | null): Generator<Step> {
  const next = lstatSync(systemPath(arrived));
  if (!old || !next.isDirectory()) {
    if (old?.isDirectory()) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    // Its folder would let it be replaced even if it is protected.
    if (old?.isFile()) accessSync(systemPath(target), constants.W_OK);
    yield { arrived, target, old };
  } else if (old.isDirectory()) {
    for (const { name } of entriesIn(arrived)) {
      const path = join(target, name);
      yield* stepsOf(join(arrived, name), path, lookUp(path));
    }
  } else throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
}

function lookUp(path: string): Stats | null {
  return lstatSync(systemPath(path), { throwIfNoEntry: false }) ?? null;
}

/** A second name is refused where the name is taken, a rename isn't. Memory sticks know no second names. */
function nameNew(arrived: string, target: string): void {
  const [from, to] = [systemPath(arrived), systemPath(target)];
  try {
    linkSync(from, to);
    unlinkSync(from);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST' || lookUp(target)) throw taken();
    renameSync(from, to);
  }
}

function replaceFile(arrived: string, target: string, old: Stats, copyAttributes: CopyAttributes): void {
  // With a second name it is one file, whose other name is to show the new content, too.
  if (old.nlink === 1 && becomesLike(arrived, target, old, copyAttributes)) {
    renameSync(systemPath(arrived), systemPath(target));
  } else {
    copyInto(arrived, target);
    rmSync(systemPath(arrived));
  }
}

/** False where it may not have the same owner. The rights come last, since a change of hands takes special ones. */
function becomesLike(arrived: string, target: string, old: Stats, copyAttributes: CopyAttributes): boolean {
  const path = systemPath(arrived);
  const { uid, gid } = lstatSync(path);
  try {
    if (uid !== old.uid || gid !== old.gid) chownSync(path, old.uid, old.gid);
    using from = opened(target);
    using to = opened(arrived);
    copyAttributes(from.file, to.file);
    chmodSync(path, old.mode & RIGHTS);
    return true;
  } catch (error) {
    if (['EPERM', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    throw error;
  }
}

/** Begins with what needs new room, so that a full disk costs nothing of the old content. */
function copyInto(arrived: string, target: string): void {
  using from = opened(arrived);
  using to = opened(target, constants.O_RDWR);
  const { size } = lstatSync(systemPath(arrived));
  const { size: oldSize } = lstatSync(systemPath(target));
  try {
    copyPart(from.file, to.file, oldSize, size);
  } catch (error) {
    ftruncateSync(to.file, oldSize);
    throw error;
  }
  copyPart(from.file, to.file, 0, Math.min(size, oldSize));
  ftruncateSync(to.file, size);
}

function copyPart(from: number, to: number, start: number, end: number): void {
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  for (let at = start; at < end; ) {
    const length = readSync(from, piece, 0, Math.min(PIECE_BYTES, end - at), at);
    if (length === 0) throw new SftpTransferError('SFTP_TRANSFER_FAILED');
    for (let done = 0; done < length; ) done += writeSync(to, piece, done, length - done, at + done);
    at += length;
  }
}

function opened(path: string, flags = constants.O_RDONLY): { file: number } & Disposable {
  const file = openSync(systemPath(path), flags);
  return { file, [Symbol.dispose]: () => closeSync(file) };
}

const taken = () => Object.assign(new Error('EEXIST'), { code: 'EEXIST' });

export const hasPath = (path: string): boolean => lookUp(path) !== null;

/** What was left beside somebody's files, with all that is in it. */
export function removeBeside(path: string): void {
  rmSync(systemPath(path), { recursive: true, force: true });
}
