/**
 * Puts a slash between both, except after `/`, which would give `//name`.
 */
export function joinRemotePath(directory: string, name: string): string {
  return directory === '/' ? `/${name}` : `${directory}/${name}`;
}
