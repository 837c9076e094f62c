export function joinRemotePath(directory: string, name: string): string {
  return directory === '/' ? `/${name}` : `${directory}/${name}`;
}

/** The path of the directory that a file is in. */
export function remoteParent(path: string): string {
  return path.slice(0, path.lastIndexOf('/')) || '/';
}

export function remoteName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

/** Whether a path leads to the root, as "//", "/./" and "/srv/.." do, too. */
export function isRemoteRoot(path: string): boolean {
  let depth = 0;
  for (const part of path.split('/')) {
    if (part === '..') depth = Math.max(0, depth - 1);
    else if (part && part !== '.') depth += 1;
  }
  return path.startsWith('/') && depth === 0;
}
