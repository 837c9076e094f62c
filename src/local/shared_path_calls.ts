import { access, realpath, stat } from 'node:fs/promises';
import { systemPath, textOfPath } from '../common/byte_names';
import type { LocalPathFileSystem } from './path_check';

const running = new Map<string, Promise<unknown>>();

/**
 * The real file system, asked once at a time about each path. A call on a dead network folder never
 * returns and keeps its thread; were there one for every look, no file of the program could be read soon.
 */
export const sharedPathCalls: LocalPathFileSystem = {
  realpath: (path) =>
    once(`realpath ${path}`, async () => textOfPath(await realpath(systemPath(path), 'buffer'))),
  stat: (path) => once(`stat ${path}`, () => stat(systemPath(path))),
  access: (path, mode) => once(`access ${mode} ${path}`, () => access(systemPath(path), mode)),
};

function once<T>(key: string, start: () => Promise<T>): Promise<T> {
  const present = running.get(key) as Promise<T> | undefined;
  if (present) return present;
  const call = start().finally(() => running.delete(key));
  running.set(key, call);
  return call;
}
