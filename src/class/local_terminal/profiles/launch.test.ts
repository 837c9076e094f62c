/*
 * These tests exercise the step that turns a stored profile into everything a terminal start
 * needs, and the lookup of a folder inside a WSL distribution. The native cases use a temporary
 * folder and the real file system, while the Windows cases pass in a fake file system or fake
 * discovery, so they run on a POSIX machine. The folder lookup runs real shell scripts that stand
 * in for the launcher. The folder and the main script are created once and shared by the tests, so
 * names made in one test must not collide with those of another.
 */
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getLocalTerminalDiagnostics } from '../../../local/diagnostics';
import type { LocalPathFileSystem } from '../../../local/path_check';
import type { StoredLocalProfile } from '../../../types/local_profile';
import { type LaunchDependencies, prepareLocalTerminalLaunch } from './launch';
import { resolveLocalWslDirectory } from './wsl_directory';

let folder = '';
/** A script for this machine's own shell that treats its arguments as the Windows launcher does. */
let launcher = '';
beforeAll(() => {
  // The temporary directory may itself be reached through a link, as on macOS. The code under test
  // answers with real paths, so without resolving the folder first the comparisons below would
  // fail there.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-launch-')));
  launcher = join(folder, 'wsl');
  // The script joins arguments 1, 3, 4 and 5 and exits with 9 unless they are the options in the
  // expected order; argument 2, the distribution's name, is left unchecked. It then drops those
  // five and runs the rest here, so the lookup's own command really executes.
  writeFileSync(
    launcher,
    '#!/bin/sh\n[ "$1$3$4$5" = "--distribution--cd~--exec" ] || exit 9\nshift 5\nexec "$@"\n',
  );
  chmodSync(launcher, 0o755);
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Nothing aborts this signal, so a rejection in a test that uses it has another cause.
 */
const caller = new AbortController().signal;
const profile = (change: Partial<StoredLocalProfile> = {}): StoredLocalProfile => ({
  id: 'p',
  source: 'custom',
  name: 'a',
  platform: 'linux',
  shell: 'custom',
  executable: '/bin/sh',
  args: ['', ' a '],
  directory: null,
  environment: 'minimal',
  allowlist: [],
  enabled: true,
  ...change,
});

test('a native start uses real paths, and the folder that was asked for alone', async () => {
  mkdirSync(join(folder, "real $(a) '中"));
  symlinkSync("real $(a) '中", join(folder, 'link'));
  const dependencies = { homeDirectory: () => folder };
  const start = (directory: string | null, change = {}) =>
    prepareLocalTerminalLaunch(profile(change), directory, caller, dependencies);
  // The profile's own folder doesn't exist, yet the start succeeds, because a folder that is asked
  // for replaces it before any check. The program is given by its real path, whereas SHELL keeps
  // the path from the profile, since the environment is built before paths are resolved.
  expect(await start(join(folder, 'link'), { directory: '/missing' })).toMatchObject({
    executable: realpathSync('/bin/sh'),
    args: ['', ' a '],
    hostDirectory: join(folder, "real $(a) '中"),
    initialDirectory: join(folder, "real $(a) '中"),
    environment: { HOME: folder, SHELL: '/bin/sh' },
  });
  expect((await start(null)).initialDirectory).toBe(folder);
  // Home is used when neither folder is set. A folder that is set but missing must be an error and
  // not lead to home.
  await expect(start(null, { directory: '/missing' })).rejects.toMatchObject({
    code: 'LOCAL_FILE_NOT_FOUND',
  });
});

test('on Windows a mapped drive keeps its letter, and the launcher of WSL starts through its own profiles only', async () => {
  // The launcher is mapped to a harmless name on purpose: its real path no longer looks like WSL,
  // so the refusal below depends on the configured path being tested as well as the resolved one.
  const realPaths: Record<string, string> = {
    'C:\\Windows\\WSL.exe': 'C:\\Windows\\other.exe',
    'Z:\\work': '\\\\server\\share\\work',
  };
  const fileSystem: LocalPathFileSystem = {
    realpath: async (path) => realPaths[path] ?? path,
    stat: async () => ({ isFile: () => true, isDirectory: () => true }),
    access: async () => undefined,
  };
  const start = (executable: string) =>
    prepareLocalTerminalLaunch(profile({ platform: 'win32', executable }), 'Z:\\work', caller, {
      fileSystem,
      environment: { SystemRoot: 'C:\\Windows' },
      homeDirectory: () => 'C:\\Users\\test',
    });
  // The real path begins with two backslashes and the wanted one with a drive letter, so the
  // wanted path is kept.
  expect(await start('C:\\Windows\\System32\\cmd.exe')).toMatchObject({ hostDirectory: 'Z:\\work' });
  await expect(start('C:\\Windows\\WSL.exe')).rejects.toMatchObject({ code: 'LOCAL_WSL_LAUNCHER_INVALID' });
});

test('a start in a distribution is checked against what is installed now', async () => {
  const executable = 'C:\\Windows\\System32\\wsl.exe';
  const asked: unknown[] = [];
  const dependencies: LaunchDependencies = {
    environment: { SystemRoot: 'C:\\Windows' },
    homeDirectory: () => 'C:\\Users\\test',
    discoverWsl: async () => ({
      status: 'ready',
      executable,
      distributions: [{ name: 'Ubuntu 中文', version: 2, isDefault: true }],
      versionInfo: 'available',
      launchSupported: true,
    }),
    resolveWslDirectory: async (...parameters) => {
      // Only the launcher, distribution, requested folder and host folder are recorded; the
      // environment and the signal that follow are cut off.
      asked.push(parameters.slice(0, 4));
      return '/home/me';
    },
  };
  const start = (directory: string | null, change: Partial<StoredLocalProfile> = {}) => {
    const snapshot = profile({
      platform: 'win32',
      shell: 'wsl',
      args: [],
      executable: executable.toUpperCase(),
      distribution: 'Ubuntu 中文',
      ...change,
    });
    return prepareLocalTerminalLaunch(snapshot, directory, caller, dependencies);
  };
  // The requested folder goes to the resolver untouched, and the arguments carry the resolver's
  // answer instead of the request.
  expect(await start("/a' $(b)")).toMatchObject({
    executable,
    args: ['--distribution', 'Ubuntu 中文', '--cd', '/home/me'],
    hostDirectory: 'C:\\Windows',
    initialDirectory: '/home/me',
  });
  expect(asked).toEqual([[executable, 'Ubuntu 中文', "/a' $(b)", 'C:\\Windows']]);
  await expect(start('C:\\Users')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  // Unlike the launcher's path, a distribution's name must match exactly, so a lower-case first
  // letter is enough for a refusal.
  await expect(start(null, { distribution: 'ubuntu 中文' })).rejects.toMatchObject({
    code: 'LOCAL_WSL_DISTRIBUTION_NOT_FOUND',
  });
  await expect(start(null, { executable: 'C:\\wsl.exe' })).rejects.toMatchObject({
    code: 'LOCAL_WSL_LAUNCHER_INVALID',
  });
  // The count is still one, so all three refusals came before the resolver was called.
  expect(asked).toHaveLength(1);
});

const resolveIn = (directory: string | null, program = launcher, signal = caller) =>
  resolveLocalWslDirectory(program, 'U', directory, folder, { HOME: folder, PATH: '/usr/bin:/bin' }, signal);

test('a folder inside a distribution is only ever a folder', async () => {
  // The name holds quotes, a command substitution, backticks and a semicolon. Getting the same
  // text back shows that no shell expanded it on the way.
  const evil = join(folder, '-a \' " & $(touch made) `touch made` ;中');
  mkdirSync(evil);
  expect(await resolveIn(evil)).toBe(evil);
  expect(await resolveIn(null)).toBe(folder);
  await expect(resolveIn(join(folder, 'missing'))).rejects.toMatchObject({ code: 'LOCAL_FILE_NOT_FOUND' });
  await expect(resolveIn(launcher)).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  // The folder's name could be read as a variable by a shell, so it is refused once it is known.
  mkdirSync(join(folder, '$x'));
  await expect(resolveIn(join(folder, '$x'))).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
});

test('a launcher that fails, floods or hangs ends the start, and tells where it stood', async () => {
  const program = (name: string, script: string) => {
    const path = join(folder, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return path;
  };
  // The rejection is turned into a value, because the diagnostics are looked up by the error
  // object itself.
  const failing = await resolveIn(null, program('failing', 'echo "syntax error" >&2; exit 2')).catch(
    (e) => e,
  );
  expect(failing).toMatchObject({ code: 'LOCAL_PTY_START_FAILED' });
  expect(getLocalTerminalDiagnostics(failing)).toMatchObject({
    stage: 'wsl-directory',
    exitCode: 2,
    outputMarkers: ['shell-syntax-error'],
  });
  await expect(resolveIn(null, program('flood', 'exec yes'))).rejects.toMatchObject({
    code: 'LOCAL_OUTPUT_OVERFLOW',
  });
  await expect(resolveIn(null, join(folder, 'none'))).rejects.toMatchObject({
    code: 'LOCAL_PTY_START_FAILED',
  });

  const abort = new AbortController();
  // With exec, sleep takes the place of the shell, so ending the process leaves no child behind.
  // The abort comes after 50 ms, long before the nine seconds are over.
  const hanging = resolveIn(null, program('hanging', 'exec sleep 9'), abort.signal);
  const reason = new Error('deadline');
  setTimeout(() => abort.abort(reason), 50);
  // The caller's own reason must come back as the same object, with the diagnostics attached to
  // it. There is no exit code, since the launcher hadn't finished by itself.
  await expect(hanging).rejects.toBe(reason);
  expect(getLocalTerminalDiagnostics(reason)).toMatchObject({ stage: 'wsl-directory', exitCode: undefined });
});
