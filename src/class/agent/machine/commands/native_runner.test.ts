import { spawn } from 'node:child_process';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import {
  alive,
  commandsWith,
  LEAVES_OUTSIDERS,
  leaves,
  STARTED_MS,
} from '../../../../../test/peers/processes';
import { until } from '../../../../../test/peers/until';
import { readProcessStat } from '../../../../local/proc_stat';
import { CommandSession } from '../../../process/command_session';
import { nativeHelper } from '../../../process/native_helper';
import { LocalAgentContextError } from '../../policy/local_errors';
import { type NativeRunOptions, UnfinishedNativeRun } from './native_run';
import { nativeRunnerOn, runLocalNativeProcess } from './native_runner';

vi.mock('../../../process/system_query', async (original) => {
  const { querySystem } = await original<typeof import('../../../process/system_query')>();
  const inItsTime: typeof querySystem = (program, args, limits) =>
    querySystem(program, args, { ...limits, timeoutMs: 10_000 });
  return { querySystem: inItsTime };
});

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'commands-')));
afterAll(() => rmSync(folder, { recursive: true }));

const optionsOf = (script: string, options: Partial<NativeRunOptions> = {}): NativeRunOptions => ({
  executable: '/bin/bash',
  args: ['-c', script],
  cwd: folder,
  environment: { PATH: '/usr/bin:/bin' },
  signal: new AbortController().signal,
  assertCurrent: () => undefined,
  timeoutMs: 60_000,
  maxOutputChars: 100_000,
  ...options,
});
const run = (script: string, options?: Partial<NativeRunOptions>) =>
  runLocalNativeProcess(optionsOf(script, options));

test.each<[string, string, object]>([
  ['its own exit code', 'exit 125', { status: 'failed', exitCode: 125 }],
  ['no exit code after a signal', 'kill -9 $$', { status: 'failed', exitCode: null }],
  ['both outputs', 'echo 好; echo x > /dev/stderr', { status: 'completed', stdout: '好\n', stderr: 'x\n' }],
  [
    'its folder, no input, no other variable',
    'pwd; cat; env | cut -d= -f1 | sort | xargs',
    {
      stdout: `${folder}\nPATH PWD SHLVL _\n`,
    },
  ],
])('a program has %s', async (_, script, expected) => {
  expect(await run(script)).toMatchObject({ truncated: false, outputInvalid: false, ...expected });
});

const LEAVES_OTHERS = {
  helper: LEAVES_OUTSIDERS,
  program: leaves('sleep 900 & echo $! >> $ids'),
};
const idsIn = (text: string) => text.trim().split(/\s+/).map(Number);

test.each(['helper', 'program'] as const)(
  'nothing outlives a program that ends, is stopped or takes too long, when the %s sees to that',
  async (supervision) => {
    const runner = nativeRunnerOn({ helper: nativeHelper, supervision });
    const leave = (end: string, options: Partial<NativeRunOptions> = {}) =>
      runner(optionsOf(`${LEAVES_OTHERS[supervision]} ${end}`, options));
    const ended = await leave('exit 3');
    expect(ended).toMatchObject({ status: 'failed', exitCode: 3 });
    const late = await leave('sleep 900', { timeoutMs: STARTED_MS });
    expect(late).toMatchObject({ status: 'timed_out', exitCode: null });
    const caller = new AbortController();
    const onOutput = (_: string, text: string) => void (text.includes('ready') && caller.abort());
    const stopped = await leave('echo ready >&2; sleep 900', { signal: caller.signal, onOutput });
    expect(stopped).toMatchObject({ status: 'cancelled', exitCode: null });
    for (const { stdout } of [ended, late, stopped]) {
      expect(idsIn(stdout)).toHaveLength(3);
      expect(alive(idsIn(stdout))).toEqual([]);
    }
  },
);

test('a command that is stopped may clean up after itself, and goes no further', async () => {
  const stop = (script: string) => {
    const caller = new AbortController();
    const onOutput = (_: string, text: string) => void (text.includes('ready') && caller.abort());
    return run(script, { signal: caller.signal, onOutput });
  };
  const script = `trap 'echo cleaned' TERM; echo ready; sleep 900; trap - TERM; echo next; kill $$; sleep 900`;
  expect(await stop(script)).toMatchObject({ status: 'cancelled', stdout: 'ready\ncleaned\nnext\n' });
  const plain = await stop('echo ready; sleep 900; echo next');
  expect(plain).toMatchObject({ status: 'cancelled', stdout: 'ready\n' });
});

test('a command that goes on starting others instead of ending gets no time to fill the machine', async () => {
  const work = `unless (fork) { syswrite STDOUT, "x"; sleep 900 } select undef, undef, undef, 0.005`;
  const grow = `$SIG{TERM} = sub { $asked = 1 }; print STDERR "ready"; sleep 1 until $asked; for (1..600) { ${work} } sleep 900`;
  const caller = new AbortController();
  const onOutput = (_: string, text: string) => void (text.includes('ready') && caller.abort());
  const { status, stdout } = await run(`perl -e '${grow}'`, { signal: caller.signal, onOutput });
  expect({ status, isEarly: stdout.length < 600 }).toEqual({ status: 'cancelled', isEarly: true });
});

/** Waits until the last job has become `sleep`. Before that, it is a shell that is about to start it. */
const IS_SLEEPING = 'until grep -q sleep /proc/$!/comm; do sleep 0.01; done';

test('what a command would have left running is named', async () => {
  const [one, other] = ['nohup sleep 900 >/dev/null 2>&1 &', 'sleep 901 &'].map(
    (job) => `${job} ${IS_SLEEPING}`,
  );
  const result = await run(`${one}; (${other}); echo started`);
  expect(result).toMatchObject({ status: 'completed', stdout: 'started\n' });
  expect(result.endedInBackground?.toSorted()).toEqual(['sleep 900', 'sleep 901']);
});

test('hundreds of processes that go on starting others are ended together', async () => {
  const work = 'echo $BASHPID; while :; do sleep 0.5; done';
  const script = `start() { [ $1 -gt 0 ] && { start $(($1 - 1)) & start $(($1 - 1)) & }; ${work}; }; start 8`;
  const caller = new AbortController();
  let ids = '';
  const onOutput = (_: string, text: string) => {
    ids += text;
    if (idsIn(ids).length === 511) caller.abort();
  };
  expect(await run(script, { signal: caller.signal, onOutput })).toMatchObject({ status: 'cancelled' });
  expect(idsIn(ids)).toHaveLength(511);
  expect(alive(idsIn(ids))).toEqual([]);
});

test('what lives on only by starting the next one is caught', async () => {
  // Each process waits a little. Else they would use up the machine's process numbers, and other tests'
  // processes would get the same ones.
  const end = `$end = time + ${(20 + Math.random()).toFixed(9)}`;
  const relay = `perl -e '$SIG{TERM} = "IGNORE"; ${end}; while (time < $end) { select undef, undef, undef, 0.005; exit if fork }'`;
  const script = `for i in $(seq 5); do setsid ${relay} & done; sleep 0.1; exit 3`;
  expect(await run(script)).toMatchObject({ status: 'failed', exitCode: 3 });
  expect(commandsWith(end)).toEqual([]);
});

const emoji = `printf '🙂%.0s' $(seq`;
test.each<[string, string, Partial<NativeRunOptions>, object]>([
  [
    'a character that comes in two parts',
    `printf '\\360\\237'; sleep 0.1; printf '\\231\\202'; exit 7`,
    { strictUtf8: true },
    { status: 'failed', exitCode: 7, stdout: '🙂' },
  ],
  [
    'what is no text',
    `printf 'a\\377'; echo b >&2; exit 1`,
    { strictUtf8: true },
    { status: 'failed', outputInvalid: true, stdout: '', stderr: '' },
  ],
  [
    'what is no text, where that may be',
    `printf 'a\\377b\\360'`,
    {},
    { status: 'completed', stdout: 'a\ufffdb\ufffd' },
  ],
  [
    'exactly as much as there is room for',
    `${emoji} 1024)`,
    { maxOutputChars: 1024 },
    { status: 'completed', stdout: '🙂'.repeat(1024) },
  ],
  [
    'more than there is room for',
    `${emoji} 5000); sleep 900`,
    { maxOutputChars: 1024 },
    { status: 'failed', truncated: true, stdout: '🙂'.repeat(1024) },
  ],
  [
    'more bytes than may be read',
    `${emoji} 5000); sleep 900`,
    { maxOutputBytes: 10 },
    { status: 'failed', truncated: true, stdout: '🙂🙂' },
  ],
])('of the output is told: %s', async (_, script, options, expected) => {
  expect(await run(script, options)).toMatchObject({ truncated: false, outputInvalid: false, ...expected });
});

test('nothing is started that may not be', async () => {
  const script = 'touch started';
  for (const limits of [{ timeoutMs: 120_001 }, { maxOutputChars: 0 }, { maxOutputBytes: 1.5 }])
    await expect(run(script, limits)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
  await expect(run(script, { cwd: join(folder, 'none') })).rejects.toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
  const revoked = new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  for (const checks of [0, 1]) {
    const assertCurrent = vi.fn(() => {
      if (assertCurrent.mock.calls.length > checks) throw revoked;
    });
    await expect(run(script, { assertCurrent })).rejects.toBe(revoked);
  }
  expect(await run(script, { signal: AbortSignal.abort() })).toMatchObject({ status: 'cancelled' });
  expect(await run('', { executable: join(folder, 'none') })).toMatchObject({
    status: 'failed',
    exitCode: null,
  });
  expect(existsSync(join(folder, 'started'))).toBe(false);
});

test.each([
  ['kills', 'kill -9 $PPID'],
  ['holds up', 'kill -STOP $PPID'],
])('a program that %s its helper has an unknown end, and still leaves nothing', async (_, attack) => {
  const known = vi.spyOn(CommandSession.prototype, 'know');
  const knownIds = () => (known.mock.lastCall?.[0] ?? []).map(([pid]) => pid);
  const go = join(folder, 'go');
  const caller = new AbortController();
  let ids = '';
  const onOutput = (_: string, text: string) => {
    ids += text;
  };
  const script = `${LEAVES_OTHERS.helper} until [ -e ${go} ]; do sleep 0.01; done; ${attack}; sleep 900`;
  const failure = run(script, { onOutput, signal: caller.signal }).catch((error: unknown) => error);
  await until(() => expect(knownIds()).toEqual(expect.arrayContaining(idsIn(ids))));
  writeFileSync(go, '');
  // The helper has gone, or is suspended and no longer hears of the stop.
  const [helper = 0] = knownIds();
  await until(() => expect(readProcessStat(helper)?.state ?? 'gone').toMatch(/[TZ]|gone/));
  caller.abort();
  const error = await failure;
  if (!(error instanceof UnfinishedNativeRun)) throw error;
  await error.gone;
  expect(idsIn(ids)).toHaveLength(3);
  expect(alive(idsIn(ids))).toEqual([]);
  rmSync(go);
  known.mockRestore();
});

/** Starts a process that runs the script as a command, and keeps what it has said so far. */
function startOwner(script: string, { timeoutMs = 60_000, ...user }: { timeoutMs?: number; uid?: number }) {
  const program = join(import.meta.env.VITE_THREADS, 'command_owner.cjs');
  const owner = spawn(process.execPath, [program, script, String(timeoutMs)], {
    ...user,
    env: { ...process.env, TMPDIR: '/tmp' },
  });
  const said = { text: '' };
  owner.stdout.on('data', (text) => {
    said.text += text;
  });
  return { owner, said };
}

test('nothing of a program lives on when ours was killed', async () => {
  const { owner, said } = startOwner(`${LEAVES_OTHERS.helper} sleep 900`, {});
  await until(() => expect(idsIn(said.text)).toHaveLength(3));
  owner.kill('SIGKILL');
  await until(() => expect(alive(idsIn(said.text))).toEqual([]));
});

const NOBODY = 65_534;
test.runIf(process.getuid?.() === 0)('an ordinary user waits for what only root can end', async () => {
  const { said } = startOwner(`${LEAVES_OTHERS.helper} exit 3`, { uid: NOBODY });
  await until(() => expect(said.text).toMatch(/failed 3\n$/));
  expect(alive(idsIn(said.text).slice(0, 3))).toEqual([]);

  const asRoot = join(folder, 'as_root');
  copyFileSync('/usr/bin/setpriv', asRoot);
  chmodSync(folder, 0o755);
  chmodSync(asRoot, 0o4755);
  const stays = startOwner(`${asRoot} --reuid 0 sleep 900 & echo $!; ${IS_SLEEPING}`, { uid: NOBODY });
  await until(() => expect(stays.said.text).toMatch(/unknown\n$/));
  const [pid = 0] = idsIn(stays.said.text);
  expect(alive([pid])).toEqual([pid]);
  process.kill(pid, 'SIGKILL');
  await until(() => expect(stays.said.text).toMatch(/gone\n$/));
});
