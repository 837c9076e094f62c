import { LocalFileError } from '../class/local/path';
import { type HeldFolder, isSupported } from './held_folder';

export interface Displacement {
  /** The file that gets the name. */
  next: string;
  name: string;
  /** A free name, which the old file may get. */
  aside: string;
  /** Fails when what is called so isn't the old file that the caller has seen. */
  requireOld(name: string): void;
}

/**
 * Gives a file the name of an older one. The name has one of them at every moment, and what somebody else has put there
 * in the last moment keeps it. Answers what the old file is called now, or null where it is gone already.
 */
export function displace(folder: HeldFolder, displacement: Displacement): string | null {
  const { next, name, requireOld } = displacement;
  const { ino } = folder.lstat(next);
  const isSwapped = isSupported(() => folder.swap(next, name));
  const old = isSwapped ? next : replace(folder, displacement);
  if (!old) return null;
  try {
    requireOld(old);
    return old;
  } catch (error) {
    if (!giveBack(folder, displacement, { old, ino, isSwapped }))
      throw new LocalFileError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
    throw error;
  }
}

/** For network folders, which can't swap names. */
function replace(folder: HeldFolder, { next, name, aside, requireOld }: Displacement): string | null {
  const hasSecondName = link(folder, name, aside);
  try {
    if (!hasSecondName) requireOld(name);
    folder.renameOver(next, name);
    return hasSecondName ? aside : null;
  } catch (error) {
    if (hasSecondName) folder.unlink(aside);
    throw error;
  }
}

/** False where files have no second names, or where these can't be told from other files. */
function link(folder: HeldFolder, name: string, other: string): boolean {
  try {
    folder.link(name, other);
  } catch (error) {
    if ((error as { code?: string }).code === 'EEXIST') throw error;
    return false;
  }
  if (folder.lstat(other).ino === folder.lstat(name).ino) return true;
  folder.unlink(other);
  return false;
}

/** False when yet another file has the name by now, or nobody can tell. */
function giveBack(
  folder: HeldFolder,
  { next, name }: Displacement,
  { old, ino, isSwapped }: { old: string; ino: bigint; isSwapped: boolean },
): boolean {
  try {
    if (folder.lstat(name).ino !== ino) return false;
    if (isSwapped) {
      folder.swap(next, name);
      return true;
    }
    folder.link(name, next);
    folder.renameOver(old, name);
    return true;
  } catch {
    return false;
  }
}
