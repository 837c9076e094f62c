/** How a transfer names what it has made in a private folder, and removes what it has moved. */
import { displace, LeftAside } from '../displace';
import type { HeldFolder } from '../held_folder';
import { type NodeVersion, requireContent, requireNode } from '../identity';
import type { Destination } from './destination';
import { requireInPlace, versionOf, type Workplace } from './transfer_folder';

/** Gives something in the private folder its name. An older file is replaced whole or not at all. */
export async function putUnderName(
  to: Workplace,
  part: string,
  { name, existing }: Destination,
  /** True for a file from the target's own disk, which keeps the order of such changes. */
  { isOneDisk = false } = {},
): Promise<void> {
  const { folder } = to;
  const work = await to.work();
  // Nothing waits between these steps, so that no cancel comes in.
  requireInPlace(to);
  if (!existing) {
    work.rename(part, name, folder);
    return;
  }
  const old = versionOf(existing);
  requireNode(folder.lstat(name), old);
  const requireOld = (place: HeldFolder, found: string) => requireContent(place.lstat(found), old);
  try {
    const displaced = displace({ work, next: part, aside: to.newName(), folder, name, requireOld });
    if (!isOneDisk) folder.sync();
    if (displaced) work.unlink(displaced);
  } catch (error) {
    if (error instanceof LeftAside) await to.keep(error.old, name);
    throw error;
  }
}

/**
 * Removes a node that was moved. A file that somebody else has put there at the last moment gets its name
 * back, and so does the original when its copy has gone.
 */
export async function removeMoved(
  from: Workplace,
  name: string,
  expected: NodeVersion,
  requireCopy: () => void,
): Promise<void> {
  const { folder } = from;
  const work = await from.work();
  const aside = from.newName();
  requireCopy();
  requireContent(folder.lstat(name), expected);
  folder.rename(name, aside, work);
  try {
    requireContent(work.lstat(aside), expected);
    requireCopy();
    work.unlink(aside);
  } catch (error) {
    try {
      work.rename(aside, name, folder);
    } catch {
      // Yet another file has the name by now.
      await from.keep(aside, name);
    }
    throw error;
  }
}
