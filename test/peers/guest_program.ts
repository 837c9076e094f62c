import { spawnSync } from 'node:child_process';
import { isRoot } from './ordinary_user';

export interface GuestRun {
  input: Record<string, unknown>;
  home?: string;
  /** Of the account that it runs as; root's own when it is 0. */
  userId?: number;
  /** Something happens right before one of its steps. */
  meanwhile?: { steps: string[]; nth: number; python: string };
}

/** What the program emits; null when it was killed. */
export function runGuestProgram(
  script: string,
  { input, home = '/', userId = 0, meanwhile }: GuestRun,
): unknown {
  const { steps, nth, python } = meanwhile ?? {};
  const request = JSON.stringify({ script, input, home, steps, nth, meanwhile: python });
  const ids = ['--reuid', `${userId}`, '--regid', `${userId}`, '--clear-groups'];
  const become = isRoot && userId > 0 ? ['setpriv', ...ids] : [];
  const [program = '', ...args] = [
    ...become,
    '/usr/bin/python3',
    '-I',
    `${import.meta.dirname}/guest_program.py`,
  ];
  const { status, stdout, stderr } = spawnSync(program, args, { input: request, encoding: 'utf8' });
  if (status === null) return null;
  if (status !== 0) throw new Error(stderr);
  return JSON.parse(stdout);
}
