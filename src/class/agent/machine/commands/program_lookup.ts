import { constants } from 'node:fs';
import { withDeadline } from '../../../../local/deadline';
import { type HostPlatform, hostPlatform, isSearchableFolder, pathsOf } from '../../../../local/host';
import type { LocalPathFileSystem } from '../../../../local/path_check';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import { LocalAgentContextError } from '../../policy/local_errors';
import { MAX_SEARCHED_FOLDERS, type ProcessEnvironment } from './process_environment';

/** Time limit for one look at a folder on the path, which can be on a dead network drive. */
const LOOK_MS = 5000;
const PROGRAM_NAME = /^[a-z][\w-]{0,63}$/i;
/** What lies in this folder of Windows may open a shop instead of the program. */
const SHOP_FOLDER = /[\\/]WindowsApps(?:[\\/]|$)/i;

export interface LookupOptions {
  signal?: AbortSignal;
  platform?: HostPlatform | undefined;
  files?: LocalPathFileSystem;
}

export type ProgramLookup = (
  names: readonly string[],
  environment: ProcessEnvironment,
  assertCurrent: () => void,
  options?: LookupOptions,
) => Promise<string | null>;

/** The real path of the first of these programs that the environment's own search path has. */
export const resolveNativeExecutable: ProgramLookup = async (
  names,
  environment,
  assertCurrent,
  { signal = new AbortController().signal, platform = hostPlatform(), files = sharedPathCalls } = {},
) => {
  if (!names.every((name) => PROGRAM_NAME.test(name)))
    throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
  const isWindows = platform === 'windows';
  const { delimiter, join } = pathsOf(platform);

  const look = async <T>(ask: () => Promise<T>): Promise<T | null> => {
    // A program that can't be looked at couldn't be started either.
    const seen = await withDeadline(signal, LOOK_MS, ask).catch(() => null);
    assertCurrent();
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
    return seen;
  };
  const findProgram = async (path: string): Promise<string | null> => {
    const real = await look(() => files.realpath(path));
    if (real === null || (isWindows && SHOP_FOLDER.test(real))) return null;
    const entry = await look(() => files.stat(real));
    if (!entry?.isFile()) return null;
    const mode = isWindows ? constants.F_OK : constants.X_OK;
    return look(() => files.access(real, mode).then(() => real));
  };

  const folders = (environment.PATH ?? '')
    .split(delimiter)
    .slice(0, MAX_SEARCHED_FOLDERS)
    .filter((folder) => isSearchableFolder(folder, platform) && !(isWindows && SHOP_FOLDER.test(folder)));
  for (const name of names) {
    const fileNames = isWindows ? [`${name}.exe`, `${name}.com`] : [name];
    for (const path of folders.flatMap((folder) => fileNames.map((fileName) => join(folder, fileName)))) {
      const program = await findProgram(path);
      if (program !== null) return program;
    }
  }
  return null;
};
