/** The new path of a file after that file, or a folder above it, was moved from `from` to `to`. */
export const movedPath = (path: string, from: string, to: string, separator = '/'): string =>
  path === from || path.startsWith(from + separator) ? to + path.slice(from.length) : path;
