import type { RemoteCalls } from './browsed_server';

/**
 * Where a path leads that a person has typed: "~" is the login's own directory, and what begins with no "/" is in the
 * one on screen. Gives it at once where the server needn't be asked.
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

/** As a shell's `cd` does: ".." leads back, also out of a link. */
function follow(directory: string, way: string): string {
  const folders = directory.split('/').filter(Boolean);
  for (const step of way.split('/')) {
    if (step === '..') folders.pop();
    else if (step && step !== '.') folders.push(step);
  }
  return `/${folders.join('/')}`;
}
