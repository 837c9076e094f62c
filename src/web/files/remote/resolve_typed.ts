import type { RemoteCalls } from './browsed_server';

/**
 * The directory that a typed path leads to: "~" is the login's home directory, and a path that doesn't begin
 * with "/" starts in the shown one. Gives the answer at once where the server needn't be asked.
 */
export function resolveTyped(
  typed: string,
  directory: string,
  { home }: Pick<RemoteCalls, 'home'>,
): string | Promise<string> {
  if (/^~(?=\/|$)/.test(typed))
    return home().then((answer) => follow(answer.ok ? answer.data : '/', typed.slice(1)));
  return typed.startsWith('/') ? typed : follow(directory, typed);
}

/** Follows a path as a shell's `cd` does: ".." leads back, also out of a link. */
function follow(directory: string, way: string): string {
  const folders = directory.split('/').filter(Boolean);
  for (const step of way.split('/')) {
    if (step === '..') folders.pop();
    else if (step && step !== '.') folders.push(step);
  }
  return `/${folders.join('/')}`;
}
