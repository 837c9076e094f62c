/**
 * On Windows a path such as `\\nas\backup` leads to another machine. To look there is enough: it tells that machine
 * what stands in the path, and Windows logs in to it.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';

const ELSEWHERE = /^[\\/]{2}(?:[?.][\\/]unc[\\/])?([^\\/?.][^\\/]*)/i;

/** This machine itself, Linux within Windows, and the machines to which drives of this machine have led. */
const known = new Set(['localhost', 'wsl$', 'wsl.localhost']);

const machineOf = (path: unknown): string | undefined =>
  typeof path === 'string' ? ELSEWHERE.exec(path)?.[1]?.toLowerCase() : undefined;

type Paths = Record<string, unknown>;

/** Refuses paths to machines that none of the texts names. These are what the person has written or chosen. */
export function refuseUnnamedMachines({ path, cwd }: Paths, texts: readonly string[]): void {
  const named = new Set(texts.flatMap((text) => text.toLowerCase().split(/[^\p{L}\p{N}@$._-]+/u)));
  for (const name of [path, cwd].map(machineOf))
    if (name && !known.has(name) && !named.has(name))
      throw new Refusal(say('AGENT_MACHINE_UNNAMED', { name }));
}

/** Notes where the paths of a call really lead. Other calls may then name those machines. */
export function noteMachines({ path, cwd }: Paths): void {
  for (const name of [path, cwd].map(machineOf)) if (name) known.add(name);
}
