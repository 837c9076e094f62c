/*
 * Tests the checks of Git Bash and MSYS2 installations against real files, on whatever system runs
 * them. Before each test a temporary folder is filled with the smallest layout that passes, and
 * each test then adds, removes or moves files in it. The code under test sees only Windows paths,
 * which a small file system object translates to that folder and back. Since the folder is shared
 * through one variable and deleted after each test, the tests must not run concurrently.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { access, readdir, realpath, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { LocalError } from '../../../local/local_error';
import {
  checkLocalShellStartup,
  type InstallationFileSystem,
  inspectLocalShellInstallation,
} from './shell_installation';

let drive = '';
/**
 * Cuts off the three characters of the drive prefix, so `C:\Git\bin` becomes `Git/bin` below the
 * temporary folder. Every path must therefore be absolute.
 */
const host = (path: string) => join(drive, path.slice(3).replaceAll('\\', '/'));
const put = (path: string) => {
  mkdirSync(dirname(host(path)), { recursive: true });
  writeFileSync(host(path), '');
};
const LAYOUT = ['etc\\profile', 'usr\\bin\\msys-2.0.dll', 'usr\\bin\\bash.exe', 'bin\\bash.exe'];
beforeEach(() => {
  // The real path is needed because the temporary folder may itself lie behind a link, and
  // `realpath` below cuts off exactly `drive.length` characters.
  drive = realpathSync(mkdtempSync(join(tmpdir(), 'kv-msys-')));
  for (const file of LAYOUT) put(`C:\\Git\\${file}`);
});
afterEach(() => rmSync(drive, { recursive: true }));

/** A real folder that stands for drive C. */
const disk: InstallationFileSystem = {
  realpath: async (path) => `C:${(await realpath(host(path))).slice(drive.length).replaceAll('/', '\\')}`,
  stat: (path) => stat(host(path)),
  access: (path, mode) => access(host(path), mode),
  // Sorted, since the order of a real folder listing differs between systems and the limit would
  // otherwise keep different names.
  readDirectory: async (folder, limit) => (await readdir(host(folder))).sort().slice(0, limit),
};
const caller = new AbortController().signal;
const inspect = (
  kind: string,
  change: Partial<InstallationFileSystem> = {},
  directory = 'C:\\Git',
  limit?: number,
) => inspectLocalShellInstallation({ kind, directory }, 'win32', caller, { ...disk, ...change }, limit);

test('one folder is an installation of either kind, with the environments that hold programs', async () => {
  for (const file of ['mingw64\\bin\\readme.txt', 'ucrt64\\bin\\a.txt', 'ucrt64\\bin\\GCC.EXE'])
    put(`C:\\Git\\${file}`);
  // A folder with a library's name, which sorts before the real `b.exe`. CLANG64 is absent from
  // the environments expected below.
  mkdirSync(host('C:\\Git\\clang64\\bin\\a.dll'), { recursive: true });
  put('C:\\Git\\clang64\\bin\\b.exe');
  expect(await inspect('git-bash')).toEqual({
    directory: 'C:\\Git',
    executable: 'C:\\Git\\bin\\bash.exe',
    environments: [],
  });
  expect(await inspect('msys2')).toMatchObject({
    executable: 'C:\\Git\\usr\\bin\\bash.exe',
    environments: ['UCRT64', 'MSYS'],
  });
});

test('a file that is missing, of another kind or elsewhere makes it none', async () => {
  for (const file of LAYOUT) {
    rmSync(host(`C:\\Git\\${file}`));
    await expect(inspect('git-bash'), file).rejects.toThrow('LOCAL_SHELL_INSTALLATION_INVALID');
    // A folder now takes the file's name, so a check that the path merely exists would pass.
    mkdirSync(host(`C:\\Git\\${file}`));
    await expect(inspect('git-bash'), file).rejects.toThrow('LOCAL_SHELL_INSTALLATION_INVALID');
    rmSync(host(`C:\\Git\\${file}`), { recursive: true });
    // Restored, so that the next round fails only because of its own file.
    put(`C:\\Git\\${file}`);
  }
  // All files can still be reached through the link, but their real paths now begin with
  // `C:\other`, outside the installation.
  renameSync(host('C:\\Git\\usr'), host('C:\\other'));
  symlinkSync(host('C:\\other'), host('C:\\Git\\usr'));
  await expect(inspect('msys2')).rejects.toThrow('LOCAL_SHELL_INSTALLATION_INVALID');
});

test('what says nothing about the installation passes on unchanged', async () => {
  put('C:\\Git\\mingw64\\bin\\a.exe');
  // Never settles, so only the limit of 50 can end this search.
  const readDirectory = () => new Promise<never>(() => undefined);
  await expect(inspect('msys2', { readDirectory }, 'C:\\Git', 50)).rejects.toThrow('LOCAL_OPERATION_TIMEOUT');
  await expect(inspect('cygwin')).rejects.toThrow('LOCAL_REQUEST_INVALID');
  await expect(inspect('msys2', {}, '%ProgramFiles%\\Git')).rejects.toThrow('LOCAL_PATH_INVALID');
  const request = { kind: 'msys2', directory: '/' };
  await expect(inspectLocalShellInstallation(request, 'linux', caller)).rejects.toThrow('UNSUPPORTED');
  const page = new AbortController();
  const gone = new LocalError('LOCAL_CALLER_FORBIDDEN');
  const leave = async () => {
    // The abort comes before the late error, and the caller must get the very object given as the
    // reason.
    page.abort(gone);
    throw new Error('late');
  };
  const search = inspectLocalShellInstallation(
    { kind: 'msys2', directory: 'C:\\Git' },
    'win32',
    page.signal,
    {
      ...disk,
      readDirectory: leave,
    },
  );
  await expect(search).rejects.toBe(gone);
});

test('a profile starts only with the Bash, the environment and the folders that it names', async () => {
  put('C:\\Git\\ucrt64\\bin\\a.exe');
  const check = (
    kind: string,
    program: string,
    environment: 'UCRT64' | 'CLANG64',
    pathEntries: string[] = [],
  ) =>
    checkLocalShellStartup(
      {
        platform: 'win32',
        executable: `C:\\Git\\${program}`,
        startup: { kind, msys2: { environment }, pathEntries },
      },
      caller,
      disk,
    );
  await check('msys2', 'usr\\bin\\bash.exe', 'UCRT64', ['C:\\Git\\etc']);
  await check('git-bash', 'bin\\bash.exe', 'UCRT64');
  await check('other', 'any.exe', 'UCRT64', ['C:\\Git']);
  // Without `startup` there is nothing to check, so even an empty executable passes.
  await checkLocalShellStartup({ platform: 'win32', executable: '' }, caller);
  // Functions, so that each check starts only when its rejection is awaited.
  for (const [start, code] of [
    [() => check('git-bash', 'usr\\bin\\bash.exe', 'UCRT64'), 'LOCAL_SHELL_INSTALLATION_INVALID'],
    [() => check('msys2', 'usr\\bin\\bash.exe', 'CLANG64'), 'LOCAL_MSYS2_ENVIRONMENT_UNAVAILABLE'],
    [() => check('msys2', 'usr\\bin\\bash.exe', 'UCRT64', ['C:\\none']), 'LOCAL_FILE_NOT_FOUND'],
  ] as const)
    await expect(start()).rejects.toThrow(code);
});
