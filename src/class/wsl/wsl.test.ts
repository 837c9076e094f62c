/*
 * Runs the whole search for distributions against a made-up Windows machine, on which shell
 * scripts answer the queries, so `/bin/sh` is needed. `windows` builds the machine and records
 * what is started and read, and `discover` runs a search on a new one. The processes are real and
 * are kept in `children`, where tests look at how they were ended. A failed search resolves to an
 * answer with a code, while one whose caller has gone rejects. The log is shared by the tests, so
 * its text grows from one to the next.
 */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../test/peers/until';
import { localErrorLog } from '../../local/error_log';
import { LocalError } from '../../local/local_error';
import { readExecutableMachine } from './launcher';
import { discoverLocalWsl, getLocalWslFailure, type LocalWslDependencies } from './wsl';

const ROOT = 'C:\\Windows';
const LAUNCHER = 'C:\\Windows\\System32\\wsl.exe';
const ALIAS = 'C:\\Windows\\Sysnative\\wsl.exe';
const TABLE = '  NAME      STATE      VERSION\r\n* Ubuntu      Running      2\r\n';
const X64 = 0x8664;
const ARM64 = 0xaa64;
const X86 = 0x14c;

let folder = '';
const log = () => readFileSync(join(folder, 'logs/local-terminal/error.log'), 'utf8');
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-wsl-'));
  localErrorLog.initialize({ userData: folder, appPath: folder, version: '1' });
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Nobody holds the controller, so this signal never aborts.
 */
const caller = new AbortController().signal;
const children: ChildProcess[] = [];
// Empties the array in place, since `windows` adds to this same one.
beforeEach(() => void children.splice(0));

/**
 * A Windows machine with a launcher. Its answer to each query is a script, which runs in a real shell. Paths
 * that `links` doesn't name are their own real paths.
 */
function windows(scripts: string[], links: Record<string, string | null> = {}) {
  // The number of earlier starts picks the script: the first query gets `scripts[0]`, the second
  // `scripts[1]`, and one without a script ends with code 99.
  const starts: { program: string; args: string[]; options: SpawnOptions }[] = [];
  // The paths given to `stat` and `readMachine`, but not those given to `realpath`.
  const read: string[] = [];
  const dependencies = {
    platform: 'win32',
    arch: 'x64',
    systemRoot: ROOT,
    fileSystem: {
      realpath: async (path: string) => {
        // Null means that the path doesn't exist, and undefined that it is its own real path.
        const real = links[path];
        if (real === null) throw Object.assign(new Error('missing'), { code: 'ENOENT' });
        return real ?? path;
      },
      stat: async (path: string) => {
        read.push(path);
        return { isFile: () => path.endsWith('.exe'), isDirectory: () => !path.endsWith('.exe') };
      },
      access: async () => undefined,
    },
    readMachine: async (path: string) => {
      read.push(path);
      return X64;
    },
    query: (program: string, args: string[], options: SpawnOptions) => {
      const script = scripts[starts.length] ?? 'exit 99';
      // All options are recorded, but the shell gets only `stdio`, since the Windows folder and
      // `PATH` mean nothing to it.
      starts.push({ program, args, options });
      const child = spawn('/bin/sh', ['-c', script], { stdio: options.stdio });
      // The spy still calls the real `kill`, so the process does get the signal.
      vi.spyOn(child, 'kill');
      children.push(child);
      return child;
    },
  } satisfies LocalWslDependencies;
  // `links` is the object that `realpath` reads at each call, so a test can change the machine
  // during a search.
  return { dependencies, starts, links, read };
}

const discover = (scripts: string[], change: Partial<LocalWslDependencies> = {}) =>
  discoverLocalWsl(caller, { ...windows(scripts).dependencies, ...change });
/**
 * Line ends become escapes that `printf` turns back. The text must not hold quotes, percent signs
 * or backslashes, which the shell or `printf` would read in their own way.
 */
const print = (text: string) => `printf '${text.replaceAll('\r', '\\r').replaceAll('\n', '\\n')}'`;
const GOOD = [print('Ubuntu\r\n'), print(TABLE)];
/**
 * The path is given once the launcher has been proved; a failure before that has null.
 */
const failed = (code: string, executable: string | null = LAUNCHER) => ({
  status: 'unavailable',
  executable,
  code,
});

test('two queries of a proved launcher give the distributions, and get nothing of our environment', async () => {
  const { dependencies, starts } = windows(GOOD);
  expect(await discoverLocalWsl(caller, dependencies)).toEqual({
    status: 'ready',
    executable: LAUNCHER,
    distributions: [{ name: 'Ubuntu', version: 2, isDefault: true }],
    versionInfo: 'available',
    launchSupported: true,
  });
  expect(starts.map(({ program, args }) => [program, ...args])).toEqual([
    [LAUNCHER, '--list', '--quiet'],
    [LAUNCHER, '--list', '--verbose'],
  ]);
  expect(starts[1]?.options).toEqual({
    cwd: ROOT,
    env: { SystemRoot: ROOT, WINDIR: ROOT, PATH: 'C:\\Windows\\System32' },
    shell: false,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // After a normal end nothing is killed, and no listener for `close` stays behind.
  for (const child of children) {
    expect(child.kill).not.toHaveBeenCalled();
    expect(child.listenerCount('close')).toBe(0);
  }
});

test('no distribution and an old launcher are answers, other systems are not asked', async () => {
  expect(await discover([print('\r\n')])).toMatchObject({ distributions: [], versionInfo: 'unavailable' });
  // An empty list needs no table, so the second query isn't made.
  expect(children).toHaveLength(1);
  // With exit code 0 even the text of an error code is a name. The refused second query costs only
  // the version and the default, which become null for unknown.
  expect(
    await discover([print('WSL_E_NOT_INSTALLED\n'), `${print('Invalid command line option')} >&2; exit 1`]),
  ).toMatchObject({
    distributions: [{ name: 'WSL_E_NOT_INSTALLED', version: null, isDefault: null }],
    versionInfo: 'unavailable',
  });
  expect(await discover([], { platform: 'linux' })).toEqual({ status: 'unsupported' });
});

test('a query that fails is never an empty list', async () => {
  const list = print('Ubuntu\n');
  // Output on stderr spoils a query even if its exit code is 0. The sleeps keep a process alive,
  // so that the limit and not its end must give the answer. In the last case the list takes 7
  // bytes, and 7 + 262138 = 262145, the same total as in the case before.
  const cases: [scripts: string[], code: string][] = [
    [['exit 1'], 'QUERY_FAILED'],
    [['kill -9 $$'], 'QUERY_FAILED'],
    [[`${list}; exit 1`], 'QUERY_FAILED'],
    [[`${list}; echo warning >&2`], 'QUERY_FAILED'],
    [['echo Wsl/WSL_E_WSL_OPTIONAL_COMPONENT_REQUIRED; exit 1'], 'NOT_INSTALLED'],
    [[list, 'echo WSL_E_NOT_INSTALLED >&2; exit 1'], 'NOT_INSTALLED'],
    [[list, 'kill -9 $$'], 'QUERY_FAILED'],
    [[list, `${print(TABLE)}; echo warning >&2`], 'QUERY_FAILED'],
    [[list, print(TABLE.replace('Ubuntu', 'Debian'))], 'QUERY_FAILED'],
    [['head -c 262145 /dev/zero; exec sleep 9'], 'OUTPUT_LIMIT'],
    // Both queries share one limit.
    [[list, 'head -c 262138 /dev/zero >&2; exec sleep 9'], 'OUTPUT_LIMIT'],
  ];
  for (const [scripts, code] of cases)
    expect(await discover(scripts), scripts.join(' | ')).toEqual(failed(`LOCAL_WSL_${code}`));
  // A start can fail in two ways: by throwing at once, as here, or by a later `error` event, as
  // with a program that doesn't exist.
  const query = () => {
    throw new Error('EPERM');
  };
  expect(await discover([], { query })).toEqual(failed('LOCAL_WSL_QUERY_FAILED'));
  expect(await discover([], { query: () => spawn('/missing') })).toEqual(failed('LOCAL_WSL_QUERY_FAILED'));
});

test('a launcher that hangs and refuses to end delays nobody', async () => {
  const change = { queryTimeoutMs: 1000 };
  // An ignored signal stays ignored after `exec`, so `sleep` outlives the request to end. The
  // answer is due after one second, while the process runs for three.
  expect(await discover(['trap "" TERM; exec sleep 3'], change)).toEqual(failed('LOCAL_WSL_QUERY_TIMEOUT'));
  const [hung] = children;
  expect(hung?.exitCode).toBeNull();
  expect(hung?.kill).toHaveBeenCalledTimes(1);
  expect(hung?.stdout?.destroyed).toBe(true);
  // An `error` event without a listener would throw, so the listener may outlast the answer, and
  // the test waits for it to go.
  await until(() => expect(hung?.listenerCount('error')).toBe(0));
  expect(log()).toMatch(/失败阶段：wsl-list-quiet\n.*\n阶段时限：1000 ms\n进程退出码：未收到退出事件/);
});

test('a page that goes ends its own search alone, with its own error', async () => {
  const gone = new LocalError('LOCAL_CALLER_FORBIDDEN');
  const page = new AbortController();
  const search = discoverLocalWsl(page.signal, windows(['exec sleep 9']).dependencies);
  const go = join(folder, 'go');
  // This search waits for the file `go`, so it is surely still in its first query when the page
  // goes.
  const other = discover([`until [ -e ${go} ]; do sleep 0.05; done; ${GOOD[0]}`, GOOD[1] ?? '']);
  await until(() => expect(children).toHaveLength(2));
  page.abort(gone);
  // There is no `await` after the abort, so the signal must reach the process at once.
  expect(children.map(({ killed }) => killed)).toEqual([true, false]);
  await expect(search).rejects.toBe(gone);
  writeFileSync(go, '');
  expect(await other).toMatchObject({ status: 'ready' });
  expect(children.map(({ killed }) => killed)).toEqual([true, false, false]);
  // A signal that has already aborted comes before the answer "unsupported".
  await expect(discoverLocalWsl(page.signal, { platform: 'linux' })).rejects.toBe(gone);
});

test('only the launcher of the system itself is started', async () => {
  const user = 'C:\\Users\\me\\wsl.exe';
  // The path with `..` is refused although it would normalize to the right folder. In the last
  // case the read of the header never ends, so the limit of 50 ms must end it.
  const cases: [
    code: string,
    change: Partial<LocalWslDependencies>,
    links?: Record<string, string | null>,
  ][] = [
    ['NOT_INSTALLED', {}, { [LAUNCHER]: null }],
    ['LAUNCHER_INVALID', {}, { [LAUNCHER]: user }],
    ['LAUNCHER_INVALID', {}, { [LAUNCHER]: 'C:\\Windows\\SysWOW64\\wsl.exe' }],
    ['LAUNCHER_INVALID', {}, { [ROOT]: 'D:\\Windows' }],
    ['LAUNCHER_INVALID', { systemRoot: 'C:\\Users\\me' }],
    ['LAUNCHER_INVALID', { systemRoot: 'C:\\Users\\..\\Windows' }],
    ['LAUNCHER_INVALID', { arch: 'riscv64' }],
    ['LAUNCHER_INVALID', { readMachine: async () => X86 }],
    ['LAUNCHER_INVALID', { arch: 'arm64' }],
    ['QUERY_TIMEOUT', { readMachine: () => new Promise(() => undefined), pathTimeoutMs: 50 }],
  ];
  for (const [code, change, links] of cases) {
    const { dependencies, starts } = windows(GOOD, links);
    const answer = await discoverLocalWsl(caller, { ...dependencies, ...change });
    expect(answer, JSON.stringify([change, links])).toEqual(failed(`LOCAL_WSL_${code}`, null));
    expect(starts).toEqual([]);
  }

  const { dependencies, starts, links } = windows(GOOD);
  // The first query puts a user's file in the launcher's place. As only one process is started,
  // the launcher must be checked again before the second query.
  const query: typeof dependencies.query = (...start) => {
    links[LAUNCHER] = user;
    return dependencies.query(...start);
  };
  expect(await discoverLocalWsl(caller, { ...dependencies, query })).toEqual(
    failed('LOCAL_WSL_LAUNCHER_INVALID', null),
  );
  expect(starts).toHaveLength(1);
});

test('a 32-bit program reaches the launcher of a 64-bit system by its alias', async () => {
  // The alias has the system folder as its real path, and through it a launcher for either 64-bit
  // processor is accepted.
  const wide = windows(GOOD, { [ALIAS]: LAUNCHER });
  const change = { arch: 'ia32', readMachine: async () => ARM64 };
  expect(await discoverLocalWsl(caller, { ...wide.dependencies, ...change })).toMatchObject({
    status: 'ready',
    executable: ALIAS,
  });
  // A 32-bit process would see other files at the real path, so `stat` must be asked about the
  // alias.
  expect(wide.read).not.toContain(LAUNCHER);

  // Without the alias, Windows itself is taken as 32-bit: the launcher in `System32` is used, and
  // it must be built for x86.
  const narrow = (machine: number) =>
    discoverLocalWsl(caller, {
      ...windows(GOOD, { [ALIAS]: null }).dependencies,
      arch: 'ia32',
      readMachine: async () => machine,
    });
  expect(await narrow(X86)).toMatchObject({ status: 'ready', executable: LAUNCHER });
  expect(await narrow(X64)).toEqual(failed('LOCAL_WSL_LAUNCHER_INVALID', null));
});

test('the log gets one record without the words of the launcher, and the page none of it', async () => {
  const before = log().length;
  const answer = await discover(['echo "拒绝访问 E_ACCESSDENIED" >&2; echo password=hunter2 >&2; exit 5']);
  const error = getLocalWslFailure(answer);
  // Writes the same failure again, wrapped in another error. It must add no second record, since
  // the search has already logged it.
  localErrorLog.write({
    operation: 'x',
    code: 'y',
    summary: 'z',
    error: new Error('', { cause: error }),
  });
  const record = log().slice(before);
  expect(record.match(/^操作：.*$/gm)).toEqual(['操作：检测 WSL']);
  expect(record).toMatch(
    /失败阶段：wsl-list-quiet[\s\S]*进程退出码：5 [\s\S]*输出诊断标记：E_ACCESSDENIED\n/,
  );
  expect(record).not.toMatch(/hunter2|拒绝/);
  // The failure belongs to the answer object itself, so a copy with the same fields doesn't lead
  // to it.
  expect(getLocalWslFailure({ ...answer })).toBeUndefined();
});

test('the processor of a program is read from its two headers', async () => {
  // Writes the least that the reader needs. By default the file ends right after the processor's
  // number, which takes the last two of the six bytes from `offset` on.
  const program = (offset: number, length = offset + 6) => {
    const bytes = Buffer.alloc(Math.max(offset + 6, 64));
    bytes.write('MZ');
    bytes.writeUInt32LE(offset, 60);
    bytes.write('PE\0\0', offset);
    bytes.writeUInt16LE(ARM64, offset + 4);
    const path = join(folder, 'program.exe');
    writeFileSync(path, bytes.subarray(0, length));
    return readExecutableMachine(path);
  };
  expect(await program(64)).toBe(ARM64);
  expect(await program(1_048_576)).toBe(ARM64);
  // An offset of 1048576 is the last one allowed, so one more fails. With the second header at 64
  // a file needs 70 bytes, so 69 cut off the processor's number, and 63 cut even the first header.
  for (const [offset, length] of [[50], [1_048_577], [64, 69], [64, 63]] as const)
    await expect(program(offset, length)).rejects.toThrow('LOCAL_WSL_LAUNCHER_INVALID');
});
