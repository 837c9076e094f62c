/*
 * Puts one file in another's place inside a single held folder and keeps the displaced one under
 * the backup name, undoing the first move when a later step fails.
 */
import { posix } from 'node:path';
import type { DisplaceRequest } from '../operations';
import { HeldFolder, isSupported } from './folder';
import { requireContent, requireFolder, requireNode } from './identity';

export function displace({ source, target, backup, expected, expectedTarget }: DisplaceRequest): void {
  using folder = HeldFolder.reach(posix.dirname(target));
  const next = posix.basename(source);
  const name = posix.basename(target);
  const old = posix.basename(backup);
  requireFolder(folder.info, expectedTarget);
  requireNode(folder.lstat(next), expected);
  requireNode(folder.lstat(name), expectedTarget);
  const isSwapped = isSupported(() => folder.swap(next, name));
  if (!isSwapped) folder.rename(name, old);
  try {
    // Only the content is compared now, since the move itself has changed ctime. After a swap the
    // displaced file is found under `next`, otherwise under `old`.
    requireContent(folder.lstat(isSwapped ? next : old), expectedTarget);
    folder.rename(next, isSwapped ? old : name);
  } catch (error) {
    // Somebody else's file, or one that can't be replaced after all, gets its name back.
    if (isSwapped) folder.swap(next, name);
    else folder.rename(old, name);
    throw error;
  }
}
