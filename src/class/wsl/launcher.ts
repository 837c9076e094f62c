/** Makes sure that a file is the system's own launcher of WSL, without running it. */

import { open } from 'node:fs/promises';
import { win32 } from 'node:path';
import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';
import { checkLocalProfilePath, type LocalPathFileSystem } from '../../local/path_check';
import { sharedPathCalls } from '../../local/shared_path_calls';
import type { LocalErrorCode } from '../../types/local_error_code';

const PATH_TIMEOUT_MS = 5000;

/** The numbers for processors in the header of a Windows program. */
const AMD64_MACHINE = 0x8664;
const ARM64_MACHINE = 0xaa64;
const I386_MACHINE = 0x014c;

export interface LauncherDependencies {
  fileSystem?: LocalPathFileSystem;
  /** Reads for which processor a program is built. */
  readMachine?: (path: string) => Promise<number>;
  /** The time limit for each access to the disk. */
  pathTimeoutMs?: number;
}

export const systemLauncher = (systemRoot: string) => win32.join(systemRoot, 'System32', 'wsl.exe');
/** The path by which a 32-bit process reaches the system folder of a 64-bit Windows. */
export const sysnativeLauncher = (systemRoot: string) => win32.join(systemRoot, 'Sysnative', 'wsl.exe');

export async function checkLauncher(
  launcher: string,
  systemRoot: string,
  arch: string,
  signal: AbortSignal,
  dependencies: LauncherDependencies,
): Promise<void> {
  const { fileSystem = sharedPathCalls, readMachine = readExecutableMachine } = dependencies;
  const { pathTimeoutMs = PATH_TIMEOUT_MS } = dependencies;
  const check = (path: string, kind: 'executable' | 'directory', files: LocalPathFileSystem) =>
    checkLocalProfilePath(path, kind, 'win32', signal, files, pathTimeoutMs);
  const native = systemLauncher(systemRoot);
  const aliased = launcher !== native;
  try {
    const realRoot = await check(systemRoot, 'directory', fileSystem);
    if (!isSamePath(realRoot, systemRoot)) throw invalidLauncher();
    const files = aliased ? throughAlias(fileSystem, native, launcher) : fileSystem;
    const real = await check(launcher, 'executable', files);
    if (!isSamePath(real, launcher) && !isSamePath(real, native)) throw invalidLauncher();
    const machine = await withDeadline(signal, pathTimeoutMs, () => readMachine(launcher));
    if (!acceptedMachines(arch, aliased).includes(machine)) throw invalidLauncher();
  } catch (error) {
    signal.throwIfAborted();
    throw launcherError(error);
  }
}

const isSamePath = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/**
 * Reads files through the alias `Sysnative`. Its real path is the system folder, but there Windows shows
 * other files to a 32-bit process.
 */
function throughAlias(files: LocalPathFileSystem, native: string, alias: string): LocalPathFileSystem {
  const reachable = (path: string) => (isSamePath(path, native) ? alias : path);
  return {
    realpath: (path) => files.realpath(path),
    stat: (path) => files.stat(reachable(path)),
    access: (path, mode) => files.access(reachable(path), mode),
  };
}

function acceptedMachines(arch: string, aliased: boolean): number[] {
  if (arch === 'x64') return [AMD64_MACHINE];
  if (arch === 'arm64') return [ARM64_MACHINE];
  return aliased ? [AMD64_MACHINE, ARM64_MACHINE] : [I386_MACHINE];
}

function launcherError(error: unknown): LocalError {
  if (!(error instanceof LocalError)) return invalidLauncher(error);
  if (error.code.startsWith('LOCAL_WSL_')) return error;
  const code = FAILURE_CODES.get(error.code) ?? 'LOCAL_WSL_LAUNCHER_INVALID';
  return new LocalError(code, { cause: error });
}

const FAILURE_CODES = new Map<LocalErrorCode, LocalErrorCode>([
  ['LOCAL_FILE_NOT_FOUND', 'LOCAL_WSL_NOT_INSTALLED'],
  ['LOCAL_OPERATION_TIMEOUT', 'LOCAL_WSL_QUERY_TIMEOUT'],
]);

const DOS_HEADER_BYTES = 64;
/** The place in the first header that tells where the second one begins. */
const PE_OFFSET_AT = 60;
/** A real program has no more than a few hundred bytes before its second header. */
const MAX_PE_OFFSET = 1024 * 1024;
const DOS_SIGNATURE = 0x5a4d;
const PE_SIGNATURE = 0x4550;

/** Reads from its two headers for which processor a Windows program is built. */
export async function readExecutableMachine(path: string): Promise<number> {
  const file = await open(path, 'r');
  try {
    const read = async (length: number, position: number) => {
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
      if (bytesRead < length) throw invalidLauncher();
      return buffer;
    };
    const header = await read(DOS_HEADER_BYTES, 0);
    const offset = header.readUInt32LE(PE_OFFSET_AT);
    if (header.readUInt16LE() !== DOS_SIGNATURE || offset < DOS_HEADER_BYTES || offset > MAX_PE_OFFSET)
      throw invalidLauncher();
    const program = await read(6, offset);
    if (program.readUInt32LE() !== PE_SIGNATURE) throw invalidLauncher();
    return program.readUInt16LE(4);
  } finally {
    await file.close();
  }
}

const invalidLauncher = (cause?: unknown) => new LocalError('LOCAL_WSL_LAUNCHER_INVALID', { cause });
