export function joinRemotePath(directory: string, name: string): string {
  return directory === '/' ? `/${name}` : `${directory}/${name}`;
}

/** Also "//", "/./" and "/srv/..". */
export function isRemoteRoot(path: string): boolean {
  let depth = 0;
  for (const part of path.split('/')) {
    if (part === '..') depth = Math.max(0, depth - 1);
    else if (part && part !== '.') depth += 1;
  }
  return path.startsWith('/') && depth === 0;
}
