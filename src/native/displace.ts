import { LocalError } from '../local/local_error';
import { type HeldFolder, isSupported } from './held_folder';

export interface Displacement {
  /** This folder holds the next file, and the old one afterwards. It may be the same as `folder`. */
  work: HeldFolder;
  next: string;
  /** A free name in the work folder, for the old file when names can't be swapped. */
  aside: string;
  folder: HeldFolder;
  name: string;
  /** Fails when the file of this name isn't the old one that the caller has seen. */
  requireOld(folder: HeldFolder, name: string): void;
}

/**
 * Somebody else has put a file there at the last moment, and it couldn't get its name back. It lies in the
 * work folder.
 */
export class LeftAside extends LocalError {
  constructor(readonly old: string) {
    super('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

/**
 * Gives a file the name of an older one. The name has one of them at every moment, and a file that somebody
 * else has put there at the last moment keeps it. Gives the name that the old file has now, or null when it
 * is gone already.
 */
export function displace(displacement: Displacement): string | null {
  const { work, next, folder, name, requireOld } = displacement;
  const { ino } = work.lstat(next);
  const isSwapped = isSupported(() => work.swap(next, name, folder));
  const old = isSwapped ? next : replace(displacement);
  if (!old) return null;
  try {
    requireOld(work, old);
    return old;
  } catch (error) {
    throw giveBack(displacement, { old, ino, isSwapped }) ? error : new LeftAside(old);
  }
}

/** Does without a swap, which network folders don't have. */
function replace({ work, next, aside, folder, name, requireOld }: Displacement): string | null {
  const hasSecondName = link(folder, name, work, aside);
  try {
    if (!hasSecondName) requireOld(folder, name);
    work.renameOver(next, name, folder);
    return hasSecondName ? aside : null;
  } catch (error) {
    if (hasSecondName) work.unlink(aside);
    throw error;
  }
}

/**
 * Gives the file a second name. False where files have no second names, or where these can't be told from
 * other files.
 */
function link(folder: HeldFolder, name: string, to: HeldFolder, other: string): boolean {
  try {
    folder.link(name, other, to);
  } catch (error) {
    if ((error as { code?: string }).code === 'EEXIST') throw error;
    return false;
  }
  if (to.lstat(other).ino === folder.lstat(name).ino) return true;
  to.unlink(other);
  return false;
}

/**
 * Gives the name back to the file that had it. False when yet another file has it by now, or nobody can tell.
 */
function giveBack(
  { work, next, folder, name }: Displacement,
  { old, ino, isSwapped }: { old: string; ino: bigint; isSwapped: boolean },
): boolean {
  try {
    if (folder.lstat(name).ino !== ino) return false;
    if (isSwapped) work.swap(next, name, folder);
    else {
      folder.link(name, next, work);
      work.renameOver(old, name, folder);
    }
    return true;
  } catch {
    return false;
  }
}
