/** What belongs to a file besides its content. */
import { type BigIntStats, fchmodSync, fchownSync, fstatSync } from 'node:fs';

/** Gives one open file the attributes of another, where the system has such. */
export type CopyAttributes = (from: number, to: number) => void;

const RIGHTS = 0o7777n;
/** These rights let others act as the owner or the group, so they are kept only together with both. */
const SPECIAL_RIGHTS = 0o6000n;
const REFUSED = ['EPERM', 'EACCES', 'EINVAL', 'ENOSYS', 'ENOTSUP'];
const NOBODY_ELSE = -1n;

/**
 * Gives a file the owner, rights and attributes of the one that it replaces. False when this user may not
 * give it the same owner.
 */
export function becomeLike(file: number, other: number, copyAttributes: CopyAttributes): boolean {
  const { uid, gid, mode } = fstatSync(other, { bigint: true });
  return unlessRefused(() => {
    giveTo(file, uid, gid);
    copyAttributes(other, file);
    // Set last, because a change of the owner takes special rights away.
    fchmodSync(file, Number(mode & RIGHTS));
  });
}

/**
 * Gives a file that was moved to another disk what it had before. An ordinary user can't give it to another
 * owner, but perhaps to the same group.
 */
export function keepFacts(file: number, { uid, gid, mode }: BigIntStats, keepAttributes: () => void): void {
  const isSame = unlessRefused(() => giveTo(file, uid, gid));
  if (!isSame) unlessRefused(() => giveTo(file, NOBODY_ELSE, gid));
  keepAttributes();
  unlessRefused(() => fchmodSync(file, Number(mode & (isSame ? RIGHTS : RIGHTS & ~SPECIAL_RIGHTS))));
}

function giveTo(file: number, uid: bigint, gid: bigint): void {
  const now = fstatSync(file, { bigint: true });
  if (now.uid !== uid || now.gid !== gid) fchownSync(file, Number(uid), Number(gid));
}

/** Makes a change. False when the user may not make it, or the disk has no place for it. */
export function unlessRefused(change: () => void): boolean {
  try {
    change();
    return true;
  } catch (error) {
    if (REFUSED.includes((error as { code?: string }).code ?? '')) return false;
    throw error;
  }
}
