import {
  accessSync,
  closeSync,
  constants,
  linkSync,
  lstatSync,
  openSync,
  renameSync,
  rmSync,
  type Stats,
  unlinkSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { systemPath } from '../common/byte_names';
import { longestCopyMs } from '../common/longest_copy';
import { TransferError } from '../common/transfer_error';
import type { FileBeside } from '../types/file_beside';
import { BesideNotes } from './beside_notes';
import { withArrivedNear } from './copy_near';
import { entriesIn } from './names';
import { becomeLike, type CopyAttributes } from './node_facts';
import type { Progress } from './operations';
import { type Overwriting, writeInto, writeOver } from './write_over';

export interface PutRequest {
  /** A file or folder that is whole, on the target's own disk. */
  arrived: string;
  /** Links on the way to the target are followed. A link at its end is replaced itself. */
  target: string;
  /** Without it, what stands at the target stays, and the call fails with "EEXIST". */
  overwrite: boolean;
}

/**
 * Gives what has arrived its name. A file that stands there is replaced whole or not at all, and keeps its owner, its
 * rights and its attributes; a folder is merged into, file by file. Tells what lies beside the files meanwhile.
 */
export async function putInPlace(
  { arrived, target, overwrite }: PutRequest,
  copyAttributes: CopyAttributes,
  progress: Progress<FileBeside[]>,
): Promise<void> {
  const old = lookUp(target);
  if (old && !overwrite) throw taken();
  // All is looked at before anything changes.
  const steps = [...stepsOf(arrived, target, old)];
  const beside: BesideNotes = new BesideNotes(() => progress.tell(beside.files));
  for (const step of steps) {
    if (progress.isDue) await progress.tell(beside.files);
    await withArrivedNear(step.arrived, step.target, beside, (near) =>
      place({ ...step, arrived: near }, beside, copyAttributes, progress),
    );
  }
}

async function place(
  step: Step,
  beside: BesideNotes,
  copyAttributes: CopyAttributes,
  progress: Progress<FileBeside[]>,
): Promise<void> {
  if (!step.old) nameNew(step.arrived, step.target);
  else if (!step.isContent || takesPlace(step, copyAttributes))
    renameSync(systemPath(step.arrived), systemPath(step.target));
  else
    await writeInPlace(step, beside, async () => {
      if (progress.isDue) await progress.tell(beside.files);
    });
}

interface Step {
  arrived: string;
  target: string;
  old: Stats | null;
  /** True when both are files. A link is replaced itself, and gets nothing that belongs to a file. */
  isContent: boolean;
}

/** What gets which name, one after the other. A folder that is new moves whole. */
function* stepsOf(arrived: string, target: string, old: Stats | null): Generator<Step> {
  const next = lstatSync(systemPath(arrived));
  if (!old || !next.isDirectory()) {
    if (old?.isDirectory()) throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    // A rename replaces even a protected file, because only the rights of its folder count. So the file's own
    // are asked for here.
    if (old?.isFile()) accessSync(systemPath(target), constants.W_OK);
    yield { arrived, target, old, isContent: next.isFile() && old?.isFile() === true };
  } else if (old.isDirectory()) {
    for (const { name } of entriesIn(arrived)) {
      const path = join(target, name);
      yield* stepsOf(join(arrived, name), path, lookUp(path));
    }
  } else throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
}

function lookUp(path: string): Stats | null {
  return lstatSync(systemPath(path), { throwIfNoEntry: false }) ?? null;
}

/**
 * Gives a name that must be free. A second name is refused when it is taken, unlike a rename. Memory sticks
 * have no second names.
 */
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

/**
 * Whether the new file can take the place of the old one. It can't when the old one has a second name, which
 * is to show the new content, too.
 */
function takesPlace({ arrived, target, old }: Step, copyAttributes: CopyAttributes): boolean {
  if (old?.nlink !== 1) return false;
  using next = opened(arrived);
  using present = opened(target);
  return becomeLike(next.file, present.file, copyAttributes);
}

async function writeInPlace(
  { arrived, target }: Step,
  beside: BesideNotes,
  breathe: () => Promise<void>,
): Promise<void> {
  using from = opened(arrived);
  using to = opened(target, constants.O_RDWR);
  const inFolder = (name: string) => systemPath(join(dirname(target), name));
  const files: Overwriting = {
    from: from.file,
    to: to.file,
    path: target,
    putBeside: (name) => renameSync(systemPath(arrived), inFolder(name)),
    remove: (name) => unlinkSync(inFolder(name)),
  };
  await writeOver(files, beside, breathe);
}

function opened(path: string, flags = constants.O_RDONLY): { file: number } & Disposable {
  const file = openSync(systemPath(path), flags);
  return { file, [Symbol.dispose]: () => closeSync(file) };
}

const taken = () => Object.assign(new Error('EEXIST'), { code: 'EEXIST' });

export const hasPath = (path: string): boolean => lookUp(path) !== null;

/** Deletes what was left beside somebody's files, with all that is in it. */
export function removeBeside(path: string): void {
  rmSync(systemPath(path), { recursive: true, force: true });
}

/**
 * Finishes writing new content into a file, which was cut off. False when somebody else has changed the file
 * since: then the content stays beside it.
 */
export async function finishContent(
  { path, into, size }: Extract<FileBeside, { kind: 'content' }>,
  progress: Progress<null>,
): Promise<boolean> {
  const [content, target] = [lookUp(path), lookUp(into)];
  if (!content) return true;
  if (!target?.isFile() || content.size !== size) return false;
  if (target.mtimeMs - content.ctimeMs > longestCopyMs(size)) return false;
  using from = opened(path);
  using to = opened(into, constants.O_RDWR);
  await writeInto(from.file, to.file, async () => {
    if (progress.isDue) await progress.tell(null);
  });
  unlinkSync(systemPath(path));
  return true;
}
