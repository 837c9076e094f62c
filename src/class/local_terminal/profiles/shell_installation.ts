/**
 * Recognises the Bash of Git for Windows and an installation of MSYS2 by their files. None of the files is
 * run or read, and each must really be in that installation, and not be reached through a link.
 *
 * Only its tests call this file yet.
 */

import { opendir } from 'node:fs/promises';
import { win32 } from 'node:path';
import { requireLocalAbsolutePath, requireLocalPlatform } from '../../../local/checks';
import { withDeadline } from '../../../local/deadline';
import { LocalError } from '../../../local/local_error';
import {
  checkLocalProfilePath,
  type LocalPathFileSystem,
  type LocalPathKind,
  pathCheckCode,
} from '../../../local/path_check';
import { requireFields } from '../../../local/requests';
import { sharedPathCalls } from '../../../local/shared_path_calls';
import type { LocalErrorCode } from '../../../types/local_error_code';

/** Sorted in the order in which they are offered. The last one needs nothing but the installation itself. */
export const LOCAL_MSYS2_ENVIRONMENTS = ['MINGW64', 'UCRT64', 'CLANG64', 'MSYS'] as const;
export type LocalMsys2Environment = (typeof LOCAL_MSYS2_ENVIRONMENTS)[number];

/**
 * Without readDirectory, a folder is read from the disk by firstEntries, so a caller that supplies
 * only the path calls still works.
 */
export interface InstallationFileSystem extends LocalPathFileSystem {
  readDirectory?(folder: string, limit: number): Promise<string[]>;
}

/**
 * For Git for Windows the list of environments is empty. For MSYS2 it holds at least MSYS and
 * keeps the order of LOCAL_MSYS2_ENVIRONMENTS.
 */
export interface LocalShellInstallation {
  directory: string;
  /** The installation's Bash. */
  executable: string;
  environments: LocalMsys2Environment[];
}

export interface LocalShellStartup {
  kind: string;
  msys2?: { environment: LocalMsys2Environment };
  pathEntries: string[];
}

/**
 * The limit applies to each check or folder reading by itself, so a whole inspection may take
 * several times as long.
 */
const STEP_TIMEOUT_MS = 5000;
/**
 * An environment may hold thousands of programs, so only this many entries are read. One program among them
 * shows that the environment is there.
 */
const MAX_ENTRIES = 256;

/** The errors that a missing or unusable file causes. Any other error says nothing about the installation. */
const UNUSABLE: ReadonlySet<LocalErrorCode> = new Set<LocalErrorCode>([
  'LOCAL_FILE_NOT_FOUND',
  'LOCAL_FILE_PERMISSION_DENIED',
  'LOCAL_PATH_INVALID',
]);

/**
 * Resolves the root first, then checks the files that both kinds share, and last what is special
 * to the kind. The first failing file ends the inspection.
 */
export async function inspectLocalShellInstallation(
  request: unknown,
  platform: string,
  signal: AbortSignal,
  fileSystem: InstallationFileSystem = sharedPathCalls,
  timeoutMs = STEP_TIMEOUT_MS,
): Promise<LocalShellInstallation> {
  const { kind, directory } = requireFields(request, ['kind', 'directory']);
  if (platform !== 'win32') throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  if (kind !== 'git-bash' && kind !== 'msys2') throw new LocalError('LOCAL_REQUEST_INVALID');
  const requested = requireLocalAbsolutePath(directory, platform);
  try {
    // The files below are joined to the path returned here and compared with it, so a difference
    // found later comes from a link beneath the root.
    const root = await checkLocalProfilePath(requested, 'directory', platform, signal, fileSystem, timeoutMs);
    const installation = new Installation(root, signal, fileSystem, timeoutMs);
    await installation.check('etc\\profile', 'file');
    await installation.check('usr\\bin\\msys-2.0.dll', 'file');
    const shell = await installation.check('usr\\bin\\bash.exe', 'executable');
    if (kind === 'msys2')
      return { directory: root, executable: shell, environments: await installation.environments() };
    // Both kinds need the Bash in usr\bin, but for Git for Windows the one in bin is the program
    // that is handed back.
    const executable = await installation.check('bin\\bash.exe', 'executable');
    return { directory: root, executable, environments: [] };
  } catch (error) {
    // An abort can make a check fail with some other error, so the abort is reported ahead of it.
    signal.throwIfAborted();
    if (error instanceof LocalError && UNUSABLE.has(error.code)) throw invalidInstallation(error);
    throw error;
  }
}

/** Checks that the things which a profile needs beside its program are there now. */
export async function checkLocalShellStartup(
  profile: { platform: string; executable: string; startup?: LocalShellStartup },
  signal: AbortSignal,
  fileSystem: InstallationFileSystem = sharedPathCalls,
  timeoutMs = STEP_TIMEOUT_MS,
): Promise<void> {
  const { executable, startup } = profile;
  if (!startup) return;
  const { kind, msys2, pathEntries } = startup;
  if (kind === 'git-bash' || kind === 'msys2') {
    const directory = win32.join(win32.dirname(executable), kind === 'msys2' ? '..\\..' : '..');
    const request = { kind, directory };
    const found = await inspectLocalShellInstallation(
      request,
      profile.platform,
      signal,
      fileSystem,
      timeoutMs,
    );
    // The root alone proves too little: C:\Git\bin\sh.exe leads to the same C:\Git, but the
    // inspection finds bash.exe there, so the profile is refused.
    if (!isSamePath(found.executable, executable)) throw invalidInstallation();
    // A profile without msys2 settings compares each name with undefined, matches none and is
    // refused too.
    if (kind === 'msys2' && !found.environments.some((name) => name === msys2?.environment))
      throw new LocalError('LOCAL_MSYS2_ENVIRONMENT_UNAVAILABLE');
  }
  const platform = requireLocalPlatform(profile.platform);
  // These folders are checked for every kind of startup, and a failure keeps its own code instead
  // of becoming an invalid installation.
  for (const folder of pathEntries)
    await checkLocalProfilePath(folder, 'directory', platform, signal, fileSystem, timeoutMs);
  // With another kind and no folders, nothing before this line has looked at the signal.
  signal.throwIfAborted();
}

class Installation {
  constructor(
    private readonly root: string,
    private readonly signal: AbortSignal,
    private readonly fileSystem: InstallationFileSystem,
    private readonly timeoutMs: number,
  ) {}

  /**
   * Gives the real path of something in the installation, and throws if that differs from the
   * expected path by more than upper and lower case.
   */
  async check(relative: string, kind: LocalPathKind): Promise<string> {
    const { signal, fileSystem, timeoutMs } = this;
    const expected = win32.join(this.root, relative);
    const real = await checkLocalProfilePath(expected, kind, 'win32', signal, fileSystem, timeoutMs);
    if (!isSamePath(real, expected)) throw invalidInstallation();
    return real;
  }

  async environments(): Promise<LocalMsys2Environment[]> {
    const found: LocalMsys2Environment[] = [];
    for (const name of LOCAL_MSYS2_ENVIRONMENTS) {
      // MINGW64 is looked for in mingw64\bin. MSYS is added without a look at the disk, since its
      // files have been checked before this is called.
      if (name === 'MSYS' || (await this.hasEnvironment(`${name.toLowerCase()}\\bin`))) found.push(name);
    }
    return found;
  }

  private async hasEnvironment(folder: string): Promise<boolean> {
    try {
      const names = await this.readEntries(await this.check(folder, 'directory'));
      // Takes the first plain name that ends in .exe or .dll in any case, such as GCC.EXE. A name
      // with a slash or backslash is passed over, so the joined path stays directly in the folder.
      const program = names.find((name) => /^[^\\/]*\.(?:exe|dll)$/i.test(name));
      if (program === undefined) return false;
      // A folder or a link may carry such a name as well, so the entry must prove to be a real
      // file. If it fails, no second candidate is tried.
      await this.check(win32.join(folder, program), 'file');
      return true;
    } catch (error) {
      this.signal.throwIfAborted();
      const code = error instanceof LocalError ? error.code : undefined;
      // A missing, unreadable or linked folder only means that this environment isn't offered.
      // Other errors, such as a timeout, end the whole inspection, because they don't show that it
      // is absent.
      if (code && (UNUSABLE.has(code) || code === 'LOCAL_SHELL_INSTALLATION_INVALID')) return false;
      throw error;
    }
  }

  private async readEntries(folder: string): Promise<string[]> {
    const { fileSystem, timeoutMs } = this;
    // The fallback runs only if readDirectory is missing, since a promise is never nullish. Only
    // the fallback gets the signal.
    const read = (signal: AbortSignal) =>
      fileSystem.readDirectory?.(folder, MAX_ENTRIES) ?? firstEntries(folder, signal);
    try {
      return await withDeadline(this.signal, timeoutMs, read);
    } catch (error) {
      if (error instanceof LocalError) throw error;
      throw new LocalError(pathCheckCode(error), { cause: error });
    }
  }
}

/** Stops by itself when the signal fires. */
async function firstEntries(folder: string, signal: AbortSignal): Promise<string[]> {
  const names: string[] = [];
  for await (const { name } of await opendir(folder)) {
    names.push(name);
    // Leaving the loop early also closes the folder. After an abort the names read so far are
    // returned.
    if (names.length >= MAX_ENTRIES || signal.aborted) break;
  }
  return names;
}

const isSamePath = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

const invalidInstallation = (cause?: unknown) =>
  new LocalError('LOCAL_SHELL_INSTALLATION_INVALID', { cause });
