export type NodeKind = 'file' | 'directory' | 'other';

/** Facts about a link itself give "other", whatever the link leads to. */
export function kindOf(found: { isFile(): boolean; isDirectory(): boolean }): NodeKind {
  if (found.isFile()) return 'file';
  return found.isDirectory() ? 'directory' : 'other';
}
