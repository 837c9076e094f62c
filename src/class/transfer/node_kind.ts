export type NodeKind = 'file' | 'directory' | 'other';

/** Facts of a link itself give "other", whatever it leads to. */
export function kindOf(found: { isFile(): boolean; isDirectory(): boolean }): NodeKind {
  if (found.isFile()) return 'file';
  return found.isDirectory() ? 'directory' : 'other';
}
