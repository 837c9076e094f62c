/*
 * Moves one file into a trash folder under the home folder by a single rename, once what is read
 * under its name matches the identity and digest of the request. On Linux a note goes into `info`
 * first and the file into `files`; elsewhere the file goes straight into the trash folder. What
 * was moved is then read again, and a wrong file gets its old name back.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { trashInfo } from '../../common/trash_info';
import { MAX_CHANGED_BYTES } from '../../local/changed_file_limit';
import { LocalError } from '../../local/local_error';
import { realPathSync } from '../../local/real_path';
import { changed, requireFolder, requireNode } from '../identity';
import type { TrashRequest } from '../operations';
import { PosixFolder } from './folder';
import { readText, type Text } from './text';

const OTHERS_RIGHTS = 0o077n;
/**
 * Without `geteuid` this is -1, which equals no owner, so `openOwn` then refuses.
 */
const USER = BigInt(process.geteuid?.() ?? -1);
const isLinux = process.platform === 'linux';

/**
 * Moves a file by one rename. A file that can't be moved like this stays where it is: nothing is copied, and
 * nothing deleted.
 */
export function trashFile({ path, root, expected, digest, home, trash, name }: TrashRequest): void {
  using folder = PosixFolder.within(root, posix.dirname(path), 'reading');
  requireFolder(folder, expected);
  const ownName = posix.basename(path);
  const file = readText(folder, ownName, MAX_CHANGED_BYTES);
  requireNode(file.info, expected);
  if (file.info.nlink !== 1n || file.digest !== digest) throw changed();

  const place = orUnavailable(() => join(realPathSync(home), trash));
  using top = openOwn(place);
  using files = isLinux ? openOwn(join(place, 'files')) : null;
  using notes = isLinux ? openOwn(join(place, 'info')) : null;
  const note = `${name}.trashinfo`;
  const bin = files ?? top;
  // A rename can't cross disks, so this is refused before a note is written.
  if (bin.info.dev !== file.info.dev) throw unavailable();
  let isMoved = false;
  try {
    if (notes) orUnavailable(() => write(notes, note, trashInfo(path)));
    orUnavailable(() => folder.rename(ownName, name, bin));
    isMoved = true;
    if (!isSame(bin, name, file)) {
      // Somebody has put another file there at the last moment.
      bin.rename(name, ownName, folder);
      // Reset only once the way back has worked. If that rename throws, the outcome is reported as
      // unknown; otherwise the note is removed and the change is reported.
      isMoved = false;
      throw changed();
    }
    bin.sync();
    folder.sync();
  } catch (error) {
    if (isMoved) throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
    if (notes?.has(note)) notes.unlink(note);
    throw error;
  }
}

/**
 * Opens a folder of the trash, and makes it when it is missing. It must be this user's, and closed to all
 * others.
 */
function openOwn(path: string): PosixFolder {
  const folder = orUnavailable(() => {
    mkdirSync(path, { recursive: true, mode: 0o700 });
    return PosixFolder.reach(path, 'reading');
  });
  // `mkdirSync` leaves the owner and mode of an existing folder alone, so both are checked here.
  // Mode 0o750, for example, leaves 0o050 under the mask and is refused.
  const { uid, mode } = folder.info;
  if (uid === USER && (mode & OTHERS_RIGHTS) === 0n) return folder;
  // Closed by hand, because on success the caller gets the folder still open.
  folder[Symbol.dispose]();
  throw unavailable();
}

function write(folder: PosixFolder, name: string, text: string): void {
  using file = folder.create(name);
  writeFileSync(file.descriptor, text);
  file.sync();
  folder.sync();
}

/**
 * What can't be read as a file, such as a folder, counts as different and so goes back.
 */
function isSame(folder: PosixFolder, name: string, { info, digest }: Text): boolean {
  try {
    const found = readText(folder, name, MAX_CHANGED_BYTES);
    return found.info.ino === info.ino && found.info.mtimeNs === info.mtimeNs && found.digest === digest;
  } catch {
    return false;
  }
}

function orUnavailable<T>(call: () => T): T {
  try {
    return call();
  } catch {
    throw unavailable();
  }
}

const unavailable = () => new LocalError('LOCAL_TRASH_UNAVAILABLE');
