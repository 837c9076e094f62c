/**
 * The last parts of a path from any machine. In a path that begins with "/", a backslash is part of a name.
 */
export function lastSteps(path: string, count = 1): string {
  const steps = path.split(path.startsWith('/') ? '/' : /[\\/]/).filter(Boolean);
  return steps.slice(-count).join('/');
}
