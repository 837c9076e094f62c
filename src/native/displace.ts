import { type HeldFolder, isSupported } from './held_folder';
import { type NodeVersion, requireContent, requireNode } from './identity';

/**
 * Gives the next file the name, and the old one, which must still be the expected one, a name of its own.
 * Both happen, or neither.
 */
export function displace(
  folder: HeldFolder,
  { next, name, old, expected }: { next: string; name: string; old: string; expected: NodeVersion },
): void {
  requireNode(folder.lstat(name), expected);
  const isSwapped = isSupported(() => folder.swap(next, name));
  if (!isSwapped) folder.rename(name, old);
  try {
    requireContent(folder.lstat(isSwapped ? next : old), expected);
    folder.rename(next, isSwapped ? old : name);
  } catch (error) {
    // Somebody else's file, or one that can't be replaced after all, gets its name back.
    if (isSwapped) folder.swap(next, name);
    else folder.rename(old, name);
    throw error;
  }
}
