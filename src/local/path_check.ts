import { constants } from 'node:fs';
import type { LocalErrorCode } from '../types/local_error_code';
import type { LocalPlatform } from '../types/local_profile';
import { requireLocalAbsolutePath } from './checks';
import { withDeadline } from './deadline';
import { LocalError } from './local_error';
import { sharedPathCalls } from './shared_path_calls';

export interface LocalPathFileSystem {
  realpath(path: string): Promise<string>;
  stat(path: string): Promise<{ isFile(): boolean; isDirectory(): boolean }>;
  access(path: string, mode: number): Promise<void>;
}

export type LocalPathKind = 'executable' | 'directory' | 'file';

const CHECK_TIMEOUT_MS = 5000;

/** The real path of a program, file or folder that exists and may be used. */
export async function checkLocalProfilePath(
  input: unknown,
  kind: LocalPathKind,
  platform: LocalPlatform,
  signal: AbortSignal,
  fileSystem = sharedPathCalls,
  timeoutMs = CHECK_TIMEOUT_MS,
): Promise<string> {
  signal.throwIfAborted();
  const requested = requireLocalAbsolutePath(input, platform);
  const ask = <T>(look: () => Promise<T>) => withDeadline(signal, timeoutMs, look);
  try {
    const real = requireLocalAbsolutePath(await ask(() => fileSystem.realpath(requested)), platform);
    const entry = await ask(() => fileSystem.stat(real));
    const mustBeProgram = kind === 'executable' && platform === 'win32';
    const fits =
      kind === 'directory'
        ? entry.isDirectory()
        : entry.isFile() && (!mustBeProgram || [requested, real].every(isWindowsProgram));
    if (!fits) throw new LocalError('LOCAL_PATH_INVALID');
    await ask(() => fileSystem.access(real, accessMode(kind, platform)));
    return real;
  } catch (error) {
    // After a cancel, nothing is told about the disk.
    signal.throwIfAborted();
    if (error instanceof LocalError) throw error;
    throw new LocalError(pathCheckCode(error), { cause: error });
  }
}

/**
 * Whether Windows starts the file itself. Anything else that it starts is a script, and goes through a
 * command line of its own.
 */
const isWindowsProgram = (path: string) => /\.exe$/i.test(path);

function accessMode(kind: LocalPathKind, platform: LocalPlatform): number {
  if (platform === 'win32' || kind === 'file') return constants.R_OK;
  return kind === 'directory' ? constants.R_OK | constants.X_OK : constants.X_OK;
}

/**
 * Errors of a network folder or a disk that can't be reached any more. Windows has no name for most of these.
 * If they counted as a fault of the program, no profile could be listed.
 */
const UNREACHABLE = new Set([
  'EHOSTDOWN',
  'EHOSTUNREACH',
  'EIO',
  'ENETUNREACH',
  'ENODEV',
  'ENOTCONN',
  'ENXIO',
  'ESTALE',
  'ETIMEDOUT',
  'UNKNOWN',
]);

export function pathCheckCode(error: unknown): LocalErrorCode {
  const code = (error as NodeJS.ErrnoException | null)?.code ?? '';
  if (UNREACHABLE.has(code)) return 'LOCAL_OPERATION_TIMEOUT';
  switch (code) {
    case 'ENOENT':
    case 'ENOTDIR':
      return 'LOCAL_FILE_NOT_FOUND';
    case 'EACCES':
    case 'EPERM':
      return 'LOCAL_FILE_PERMISSION_DENIED';
    case 'ELOOP':
    case 'EINVAL':
    case 'ENAMETOOLONG':
      return 'LOCAL_PATH_INVALID';
    default:
      return 'LOCAL_INTERNAL_ERROR';
  }
}
