import {
  chmodSync,
  constants,
  lstatSync,
  mkdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { newBesideName } from '../common/beside_name';
import { systemPath } from '../common/byte_names';
import { ALL_RIGHTS } from '../common/file_rights';
import type { BesideNotes } from './beside_notes';
import { entriesIn } from './names';

/**
 * Calls `use` with something that has arrived, and has it lie on the disk of its target meanwhile. It is
 * copied there if needed, because another disk may be mounted below the folder that all files are for.
 */
export async function withArrivedNear(
  arrived: string,
  target: string,
  beside: BesideNotes,
  use: (arrived: string) => Promise<void>,
): Promise<void> {
  const folder = dirname(target);
  if (lstatSync(systemPath(arrived)).dev === lstatSync(systemPath(folder)).dev) return use(arrived);
  const copy = join(folder, newBesideName());
  await beside.note({ kind: 'copy', path: copy });
  try {
    await copyTo(copy, arrived);
    await use(copy);
  } finally {
    rmSync(systemPath(copy), { recursive: true, force: true });
    beside.forget(copy);
  }
}

async function copyTo(target: string, source: string): Promise<void> {
  const [from, to] = [systemPath(source), systemPath(target)];
  const found = lstatSync(from);
  if (found.isSymbolicLink()) return symlinkSync(readlinkSync(from, 'buffer'), to);
  if (found.isDirectory()) {
    mkdirSync(to);
    for (const { name } of entriesIn(source)) await copyTo(join(target, name), join(source, name));
  } else await copyFile(from, to, constants.COPYFILE_EXCL);
  chmodSync(to, found.mode & ALL_RIGHTS);
  utimesSync(to, found.atime, found.mtime);
}
