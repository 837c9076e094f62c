export type NodeKind = 'file' | 'directory' | 'other';

/** Links count as what they are, not as what they lead to. */
export function kindOf(found: { isFile(): boolean; isDirectory(): boolean }): NodeKind {
  if (found.isFile()) return 'file';
  return found.isDirectory() ? 'directory' : 'other';
}
