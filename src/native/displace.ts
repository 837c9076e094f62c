import { LocalError } from '../local/local_error';
import { type HeldFolder, isSupported } from './held_folder';

export interface Displacement {
  /** Holds the next file, and the old one afterwards. It may be the folder of the name itself. */
  work: HeldFolder;
  next: string;
  /** Free in the same folder, for the old file where names can't be swapped. */
  aside: string;
  folder: HeldFolder;
  name: string;
  /** Fails when what is called so isn't the old file that the caller has seen. */
  requireOld(folder: HeldFolder, name: string): void;
}

/** What somebody else has put there at the last moment couldn't get its name back. It lies in the work folder. */
export class LeftAside extends LocalError {
  constructor(readonly old: string) {
    super('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

/**
 * Gives a file the name of an older one. The name has one of them at every moment, and what somebody else has put there
 * in the last moment keeps it. Answers what the old file is called now, or null where it is gone already.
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

/** For network folders, which can't swap names. */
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

/** False where files have no second names, or where these can't be told from other files. */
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

/** False when yet another file has the name by now, or nobody can tell. */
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
