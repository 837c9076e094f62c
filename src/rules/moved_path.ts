/** Where a path leads after it, or a folder above it, was moved. */
export const movedPath = (path: string, from: string, to: string, separator = '/'): string =>
  path === from || path.startsWith(from + separator) ? to + path.slice(from.length) : path;
