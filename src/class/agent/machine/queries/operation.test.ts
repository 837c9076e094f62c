/*
 * Tests how system queries are prepared and executed, mostly against a fake runner, so no program
 * starts. The machine helper pairs a context with a host that has a budget of its own, so places
 * taken in one test are not missing in another. Its prepare stops before execution, ask goes
 * through to the result, and runs shows which options reached the runner. The last test uses real
 * programs and the default host parts, and runs on Linux only.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { until } from '../../../../../test/peers/until';
import { type HostPlatform, hostPlatform } from '../../../../local/host';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext } from '../calls/call_context';
import { type NativeProcessResult, type NativeRunOptions, UnfinishedNativeRun } from '../commands/native_run';
import { type NativeQueryHost, NativeSystemQueryBudget, prepareNativeSystemOperation } from './operation';
import type { NativeSystemToolName } from './queries';

/**
 * A temporary folder can lie behind a symbolic link, as on macOS. The real path is taken because
 * the tests compare it exactly with the cwd that comes back.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'queries-')));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Takes one digit only, since a second one would make the last group of the UUID too long.
 */
const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const target = { kind: 'local', deviceId: id(1), environmentId: id(2) } as const;

/**
 * Sets both platforms to the same value, as a machine's own shell must have them. The extra fields
 * are spread last, so a test can break exactly one of these conditions.
 */
function contextOn(platform: HostPlatform | undefined, fields: object = {}) {
  return {
    snapshot: { target, initialCwd: folder, pathStyle: 'posix', environmentKind: 'native' },
    environment: {
      environmentKind: 'native',
      distribution: null,
      platform,
      hostPlatform: platform,
      ...fields,
    },
    executable: '/bin/sh',
    signal: new AbortController().signal,
    assertCurrent: vi.fn(),
  } as unknown as LocalNativeCallContext;
}

/**
 * A run that went well, unless a test overrides some of its fields.
 */
const printed = (stdout: string, fields: Partial<NativeProcessResult> = {}): NativeProcessResult => ({
  status: 'completed',
  exitCode: 0,
  stdout,
  stderr: '',
  truncated: false,
  outputInvalid: false,
  durationMs: 1,
  ...fields,
});

/** A machine on which every program is found, and prints what the test says. */
function machine(
  run: NativeQueryHost['run'],
  platform: HostPlatform = 'linux',
  fields: Partial<NativeQueryHost> = {},
) {
  // Kept in a variable because tests change its assertCurrent after the machine has been made.
  const context = contextOn(platform);
  const host: NativeQueryHost = {
    run: vi.fn(run),
    budget: new NativeSystemQueryBudget(),
    platform,
    // Takes the first folder of the PATH it is given: "/trusted" leads to "/trusted/git". A PATH
    // that still began with the working folder would show up in the path of the program.
    resolveExecutable: async ([name], { PATH }) => `${PATH?.split(':')[0]}/${name}`,
    // Holds the working folder, a relative entry and one absolute folder elsewhere. Only the last
    // may reach a program, and the language must be replaced.
    buildEnvironment: () => ({ PATH: `${folder}:.:/trusted`, SystemRoot: 'C:\\Windows', LANG: 'zh_CN' }),
    ...fields,
  };
  const prepare = (tool: NativeSystemToolName, request: unknown = {}) =>
    prepareNativeSystemOperation(context, tool, request, host);
  // The signal is for the execution alone. Preparing watches the signal of the context, so a test
  // can pass an aborted one here and still get past preparing.
  const ask = async (tool: NativeSystemToolName, request: unknown = {}, signal = context.signal) =>
    (await prepare(tool, request)).execute(signal);
  // This is the live list of calls, so it fills up after a test has taken it out of the machine.
  return { context, host, prepare, ask, runs: vi.mocked(host.run).mock.calls };
}

/**
 * The code stands both at the top and in the data, and nothing else of the failure may appear, as
 * toEqual compares the whole result.
 */
const failed = (code: string, status = 'failed') => ({ ok: false, error: code, data: { status, code } });
/**
 * Columns are process, parent, memory in KiB and name. The rows are out of order on purpose of
 * sorting, and two names contain "node".
 */
const processes = async () => printed('3 1 10 node\n1 0 1 init\n2 1 20 node-worker\n');

describe('a request', () => {
  // Shared by the tests of this block. They only prepare, so the runner must stay uncalled through
  // all of them.
  const { prepare, host } = machine(processes);

  test('is completed, and stays the same when it is prepared again', async () => {
    // The missing offset becomes 0, while the name keeps its capital letter, because ignoring case
    // is left to the search.
    const { arguments: first } = await prepare('native_process_list', { name: 'Node', limit: 1 });
    expect(first).toEqual({
      targetRef: target,
      cwd: folder,
      cwdIdentity: expect.stringMatching(/^[0-9a-f]{64}$/),
      name: 'Node',
      offset: 0,
      limit: 1,
    });
    // Completed arguments are a valid request themselves. The identity of the folder is then
    // compared instead of being filled in.
    expect((await prepare('native_process_list', first)).arguments).toEqual(first);
    const ofOther = { ...first, targetRef: { ...target, environmentId: id(3) } };
    await expect(prepare('native_process_list', ofOther)).rejects.toThrow('LOCAL_AGENT_CONTEXT_MISMATCH');
    // The path is still right here, so the identity alone causes the refusal.
    const replaced = { ...first, cwdIdentity: '0'.repeat(64) };
    await expect(prepare('native_process_list', replaced)).rejects.toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
    // The tools come back in a fixed order, whatever order was asked for.
    const { arguments: versions } = await prepare('native_tool_versions', { tools: ['python', 'git'] });
    expect(versions.tools).toEqual(['git', 'python']);
  });

  test('with a getter is refused without reading it', async () => {
    const get = vi.fn();
    // The field is allowed for this query and enumerable like a usual one, so only the getter can
    // be the reason for the refusal.
    const request = Object.defineProperty({}, 'cwd', { get, enumerable: true });
    await expect(prepare('native_system_info', request)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
    expect(get).not.toHaveBeenCalled();
  });

  // Covers unknown fields, wrong types, and values just past a limit, such as offset 10001 where
  // 10000 is the most. An array with a hole has a length of 1 but no element. The name "toString"
  // exists on every plain object, so it must not be found by inheritance.
  test.each<[NativeSystemToolName, unknown]>([
    ['native_system_info', { command: 'id' }],
    ['native_system_info', { targetRef: { kind: 'local' } }],
    ['native_system_info', { cwd: null }],
    ['native_system_info', { [Symbol('cwd')]: folder }],
    ['native_system_info', [folder]],
    ['native_process_list', { argv: [] }],
    ['native_process_list', { offset: 10_001 }],
    ['native_process_list', { limit: 1.5 }],
    ['native_process_list', { pid: -1 }],
    ['native_process_list', { name: 'a\nb' }],
    ['native_port_list', { port: 65_536 }],
    ['native_port_list', { protocol: ['tcp'] }],
    ['native_tool_versions', { tools: ['curl'] }],
    ['native_tool_versions', { tools: ['node', 'node'] }],
    ['native_tool_versions', { tools: [] }],
    ['native_tool_versions', { tools: new Array(1) }],
    ['toString' as NativeSystemToolName, {}],
  ])('of %s is refused with %j', async (tool, request) => {
    await expect(prepare(tool, request)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
    expect(host.run).not.toHaveBeenCalled();
  });

  test.each([{ environmentKind: 'wsl' }, { distribution: 'Debian' }, { hostPlatform: 'windows' }])(
    'for %j never asks this machine',
    async (fields) => {
      // Needs a context of its own, since the one inside the machine describes a matching
      // platform.
      const prepared = prepareNativeSystemOperation(
        contextOn('linux', fields),
        'native_system_info',
        {},
        host,
      );
      await expect(prepared).rejects.toThrow('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    },
  );
});

test('processes are picked by name and page, from what the system itself lists', async () => {
  const { ask, runs } = machine(processes);
  // Sorted by pid, the matches are 2 (node-worker) and 3 (node). Offset 1 skips the first, and 1 +
  // 1 = 2 reaches the total, so there is no next offset. The 10 KiB become 10 * 1024 = 10240
  // bytes.
  expect(await ask('native_process_list', { name: 'NODE', offset: 1, limit: 1 })).toEqual({
    ok: true,
    data: {
      items: [{ pid: 3, parentPid: 1, name: 'node', memoryBytes: 10_240 }],
      offset: 1,
      limit: 1,
      total: 2,
      nextOffset: null,
      visibility: 'accessible',
      snapshot: 'current_query',
    },
  });
  // The name that was searched for is not among the arguments, as the rows are picked afterwards.
  // The language is C, so texts of the program don't depend on the person's settings.
  expect(runs).toEqual([
    [
      expect.objectContaining({
        executable: '/bin/ps',
        args: ['-A', '-ww', '-o', 'pid=,ppid=,rss=,comm='],
        cwd: folder,
        environment: { PATH: '/trusted', SystemRoot: 'C:\\Windows', LC_ALL: 'C', LANG: 'C' },
        maxOutputBytes: 1_048_576,
        strictUtf8: true,
      }),
    ],
  ]);
});

test('on macOS each protocol is asked for by itself, and none is no failure', async () => {
  // The first answer is for TCP. The second has exit code 1 and no output, which here means that
  // there are no sockets. A third run would get "?", which the parser refuses.
  const answers = [printed('p1\0\nf1\0PTCP\0n*:80\0\n'), printed('', { status: 'failed', exitCode: 1 })];
  const { ask, runs } = machine(async () => answers.shift() ?? printed('?'), 'macos');
  const items = [{ protocol: 'tcp', address: '*', port: 80, pid: 1 }];
  expect(await ask('native_port_list')).toMatchObject({ ok: true, data: { items } });
  expect(runs.map(([{ args }]) => args[1])).toEqual(['-iTCP', '-iUDP']);
});

test('on Windows nothing of a request gets into a script', async () => {
  const { ask, runs } = machine(async () => printed('{"items":[]}'), 'windows');
  // The quote would end a string in PowerShell if the name were pasted into the script.
  expect(await ask('native_process_list', { name: "'; Remove-Item x" })).toMatchObject({ ok: true });
  expect(await ask('native_port_list', { port: 443 })).toMatchObject({ ok: true });
  // The script is the last argument, as Base64 of UTF-16LE, so it must be decoded before its text
  // can be searched.
  const scripts = runs.map(([{ args }]) => Buffer.from(args.at(-1) ?? '', 'base64').toString('utf16le'));
  for (const script of scripts) {
    expect(script).toContain('Get-CimInstance');
    expect(script).not.toMatch(/Remove-Item|CommandLine|443/);
  }
});

test('a version is told only when nothing else was printed, by a program of the person', async () => {
  // Git adds its vendor in brackets, which is accepted. Node prints a second line, which makes its
  // version null. Python answers on stderr, which counts too.
  const texts: Record<string, NativeProcessResult> = {
    git: printed('git version 2.39.5 (Apple Git-154)\n'),
    node: printed('v22.4.0\nmore\n'),
    python3: printed('', { stderr: 'Python 3.12.4\n' }),
  };
  // Finds the answer by the last part of the path, so "/trusted/git" gives that of git.
  const print = async ({ executable }: NativeRunOptions) =>
    texts[executable.split('/').at(-1) ?? ''] ?? printed('?');
  const versions = async (fields?: Partial<NativeQueryHost>) => {
    const { ask, runs } = machine(print, 'linux', fields);
    const { data } = await ask('native_tool_versions');
    return { runs, versions: (data as { items: { version: string }[] }).items.map(({ version }) => version) };
  };
  expect((await versions()).versions).toEqual(['2.39.5', null, '3.12.4']);
  // Here each program lies in the working folder, where a project could have put it. None may be
  // started, so the versions are null and the list of runs is empty.
  const planted = await versions({ resolveExecutable: async ([name]) => `${folder}/${name}` });
  expect(planted).toEqual({ runs: [], versions: [null, null, null] });
});

// The word "secret" in stderr must not reach the result. A run that completed but printed only to
// stderr is a failure as well.
test.each<[string, Partial<NativeProcessResult>]>([
  ['LOCAL_AGENT_TIMED_OUT', { status: 'timed_out' }],
  ['LOCAL_AGENT_CANCELLED', { status: 'cancelled' }],
  ['LOCAL_AGENT_LIMIT_EXCEEDED', { status: 'failed', truncated: true }],
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', { status: 'failed', exitCode: 1, outputInvalid: true }],
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', { status: 'failed', exitCode: 2, stderr: 'secret' }],
  ['LOCAL_AGENT_CAPABILITY_UNAVAILABLE', { stderr: 'secret' }],
  [
    'LOCAL_AGENT_PERMISSION_DENIED',
    { status: 'failed', exitCode: 1, stderr: 'ps: Permission denied: secret' },
  ],
])('a failure is told by %s alone: %j', async (code, fields) => {
  const { ask } = machine(async () => printed('', fields));
  // Other statuses give undefined here, so the helper falls back to "failed".
  const status = { timed_out: 'timed_out', cancelled: 'cancelled' }[String(fields.status)];
  // Asked more often than there are places, so each place must be free again.
  for (let count = 0; count < 5; count += 1)
    expect(await ask('native_process_list')).toEqual(failed(code, status));
});

test('what comes after the end of the permission, or from another folder, is not told', async () => {
  // The callback may name the machine that it belongs to, because it runs only after the
  // assignment. The permission ends while the program runs, and the rows it prints are good, so
  // only the later check can hold them back.
  const revoked = machine(async () => {
    vi.mocked(revoked.context.assertCurrent).mockImplementation(() => {
      throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    });
    return processes();
  });
  expect(await revoked.ask('native_process_list')).toEqual(failed('LOCAL_AGENT_AUTHORIZATION_REVOKED'));

  const work = join(folder, 'work');
  mkdirSync(work);
  // Puts a new folder at the same path during the run, so the path alone can't reveal the change.
  const moved = machine(async () => {
    renameSync(work, `${work}-before`);
    mkdirSync(work);
    return processes();
  });
  expect(await moved.ask('native_process_list', { cwd: 'work' })).toEqual(
    failed('LOCAL_AGENT_DIRECTORY_INVALID'),
  );
  expect(await moved.ask('native_process_list', {}, AbortSignal.abort())).toEqual(
    failed('LOCAL_AGENT_CANCELLED', 'cancelled'),
  );
  // The cancelled query ended before the runner was called, so only the first one counts.
  expect(moved.runs).toHaveLength(1);
});

test('four queries run at once, each of them one time', async () => {
  // Each run stays open until its function in this list is called.
  const ends: (() => void)[] = [];
  const { prepare, runs } = machine(
    () => new Promise((resolve) => ends.push(() => resolve(printed('1 0 1 init')))),
  );
  // Five can be prepared at once, since preparing takes no place.
  const operations = await Promise.all(Array.from({ length: 5 }, () => prepare('native_process_list')));
  const [first, fifth] = [operations[0], operations[4]];
  const { signal } = new AbortController();
  const running = operations.slice(0, 4).map((operation) => operation.execute(signal));
  // Places are claimed after asynchronous checks. Without this wait the fifth query could get a
  // place before one of the others.
  await until(() => expect(runs).toHaveLength(4));
  expect(await fifth?.execute(signal)).toEqual(failed('LOCAL_AGENT_LIMIT_EXCEEDED'));
  // All places are still taken, yet the answer is a conflict, because a used operation is refused
  // before a place is claimed.
  expect(await first?.execute(signal)).toEqual(failed('LOCAL_AGENT_REQUEST_CONFLICT'));
  for (const end of ends) end();
  for (const result of await Promise.all(running)) expect(result.ok).toBe(true);
  // The refusal for lack of places did not use the fifth operation up, so it can run now.
  const last = fifth?.execute(signal);
  await until(() => expect(ends).toHaveLength(5));
  ends[4]?.();
  expect(await last).toMatchObject({ ok: true });
});

test('a query whose program may still be there keeps its place until that has gone', async () => {
  let end = () => {};
  const gone = new Promise<void>((resolve) => {
    end = resolve;
  });
  const unfinished = new UnfinishedNativeRun(gone);
  const { ask } = machine(() => Promise.reject(unfinished));
  // Takes all four places. The error itself comes through instead of a failed result, as the end
  // of the program is unknown.
  for (let count = 0; count < 4; count += 1)
    await expect(ask('native_process_list')).rejects.toBe(unfinished);
  expect(await ask('native_system_info')).toEqual(failed('LOCAL_AGENT_LIMIT_EXCEEDED'));
  end();
  // Places come back through callbacks on the promise, so it must settle before the next query.
  await gone;
  // Succeeds although this runner rejects each run, so this query needs no program here.
  expect(await ask('native_system_info')).toMatchObject({ ok: true });

  // An error that nobody foresaw in a run is thrown on, whereas one with a known code becomes a
  // result.
  const mistake = new TypeError('unforeseen');
  const faulty = machine(() => Promise.reject(mistake));
  await expect(faulty.ask('native_process_list')).rejects.toBe(mistake);
  const refusing = machine(() => Promise.reject(new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID')));
  expect(await refusing.ask('native_process_list')).toEqual(failed('LOCAL_AGENT_DIRECTORY_INVALID'));
});

test.runIf(hostPlatform() === 'linux')('this machine answers', async () => {
  const run = async ({ executable, args, cwd, environment }: NativeRunOptions) => {
    const { stdout, stderr, status } = spawnSync(executable, args, {
      cwd,
      env: environment,
      encoding: 'utf8',
    });
    return printed(stdout, { stderr, exitCode: status });
  };
  const context = contextOn('linux');
  // Gives only a runner, so the lookup, the environment, the platform and the shared budget are
  // the real ones.
  const ask = async (tool: NativeSystemToolName, request: object) =>
    (await prepareNativeSystemOperation(context, tool, request, { run })).execute(context.signal);
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const address = server.address();
  // The address can also be a string or null. Since null has the type "object" too, the optional
  // access is needed.
  const port = typeof address === 'object' ? address?.port : undefined;
  const ports = await ask('native_port_list', { port });
  server.close();
  expect(ports.data).toMatchObject({ items: [{ protocol: 'tcp', address: '127.0.0.1', port }] });
  // The test's own process surely exists, and its parent is known for comparison.
  const own = await ask('native_process_list', { pid: process.pid });
  expect(own.data).toMatchObject({ items: [{ pid: process.pid, parentPid: process.ppid }], total: 1 });
  expect((await ask('native_system_info', {})).data).toMatchObject({ platform: 'linux' });
});
