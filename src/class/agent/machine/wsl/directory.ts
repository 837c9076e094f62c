import { isSha256 } from '../../../../common/digest';
import { CONTROL } from '../../../../local/checks';
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext, WslCallTarget } from '../calls/call_context';
import { invalidFolder, type NativeDirectory, type NativeDirectoryRequest } from '../calls/working_folder';
import directoryFunctions from './guest/directory.py?raw';
import directoryQuery from './guest/directory_query.py?raw';
import type { WslGuest, WslPythonOptions } from './python_request';
import { runWslPython } from './run_python';

/** Comes first in programs that work in a folder: they begin with its `pin_directory`. */
export const WSL_DIRECTORY_PYTHON = directoryFunctions;

const MAX_OUTPUT_BYTES = 256 * 1024;
const MAX_PATH_LENGTH = 32_768;
/** Paths written for Windows. */
const REFUSED = /\\|^[a-z]:/i;

interface WslDirectory {
  /** The real path, with all links resolved. */
  cwd: string;
  /** Changes when another folder takes the place of this one. */
  cwdIdentity: string;
}

interface WslDirectoryOptions
  extends WslGuest,
    Pick<WslPythonOptions, 'signal' | 'assertCurrent' | 'timeoutMs'> {
  /** Null for the home folder. */
  path: string | null;
  /** The folder that a relative path begins at. */
  basePath?: string | undefined;
  expectedDirectoryIdentity?: string | undefined;
}

export async function queryWslDirectory(options: WslDirectoryOptions): Promise<WslDirectory> {
  const { path, basePath, expectedDirectoryIdentity, ...guest } = options;
  const found = await runWslPython({
    ...guest,
    script: `${WSL_DIRECTORY_PYTHON}\n${directoryQuery}`,
    input: { path, basePath, expectedDirectoryIdentity },
    maxOutputBytes: MAX_OUTPUT_BYTES,
  });
  if (!isPlainRecord(found)) throw invalidFolder();
  const { cwd, cwdIdentity } = found;
  if (typeof cwd !== 'string' || !cwd.startsWith('/') || !isSha256(cwdIdentity)) throw invalidFolder();
  return { cwd, cwdIdentity };
}

/** Finds a folder in the distribution of a call. */
export async function prepareWslDirectory(
  context: LocalNativeCallContext,
  { cwd, cwdIdentity }: NativeDirectoryRequest,
): Promise<NativeDirectory> {
  const { snapshot, environment, wsl, signal, assertCurrent } = context;
  assertCurrent();
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  const kinds = [environment.environmentKind, snapshot.environmentKind];
  if (!wsl || kinds.some((kind) => kind !== 'wsl') || snapshot.pathStyle !== 'posix')
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const { initialCwd } = snapshot;
  return findWslDirectory(
    { ...context, wsl },
    { path: cwd ?? initialCwd, basePath: initialCwd, cwdIdentity },
  );
}

interface WslFolderPlace extends Pick<LocalNativeCallContext, 'executable' | 'signal' | 'assertCurrent'> {
  wsl: WslCallTarget;
}

interface WslFolderRequest extends Pick<WslDirectoryOptions, 'path' | 'basePath'> {
  cwdIdentity?: unknown;
}

/**
 * Finds a folder in a distribution. `reach` of the result also checks that the distribution is still the
 * same.
 */
export async function findWslDirectory(
  { executable, wsl, signal, assertCurrent }: WslFolderPlace,
  { path, basePath, cwdIdentity: known }: WslFolderRequest,
): Promise<NativeDirectory> {
  const isSound = path === null || isGuestPath(path);
  if (!isSound || (known !== undefined && !isSha256(known))) throw invalidFolder();
  const { distribution, guestIdentity: expectedIdentity } = wsl;
  const guest = { executable, distribution, expectedIdentity, assertCurrent };
  await wsl.verify(signal);
  const folder = await queryWslDirectory({
    ...{ ...guest, signal, path, basePath, expectedDirectoryIdentity: known },
  });
  const reach = async (caller: AbortSignal) => {
    assertCurrent();
    await wsl.verify(caller);
    const expected = { path: folder.cwd, expectedDirectoryIdentity: folder.cwdIdentity };
    await queryWslDirectory({ ...guest, ...expected, signal: caller });
  };
  return { ...folder, assertCurrent, reach };
}

const isGuestPath = (path: string) =>
  path !== '' && path.length <= MAX_PATH_LENGTH && !REFUSED.test(path) && !CONTROL.test(path);
