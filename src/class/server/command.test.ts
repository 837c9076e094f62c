import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openFileSession, trustedOptions } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { commandsWith, longSleep } from '../../../test/peers/processes';
import { PASSWORD, startScriptedServer } from '../../../test/peers/scripted_ssh';
import { startSlowLine } from '../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { ServerLogin } from '../sftp/server_login';
import { baseOptions } from '../ssh/options';
import { knownHosts } from '../trust/known_hosts';
import type { CommandOptions, CommandResult } from './command';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

const never = new AbortController().signal;

describe.each(['/bin/sh', '/bin/bash', '/usr/bin/fish', '/bin/tcsh'])('a login with %s', (shell) => {
  let server: SshServer;
  let login: ServerLogin;
  beforeAll(async () => {
    server = await startSshServer({ shell });
    mkdirSync(join(server.home, '.config/fish'), { recursive: true });
    for (const file of ['.bashrc', '.tcshrc', '.config/fish/config.fish']) {
      writeFileSync(join(server.home, file), 'echo Welcome!\n');
    }
    login = await ServerLogin.open(trustedOptions(server), never);
  });
  afterAll(async () => {
    await login.close();
    await server.stop();
  });

  test('runs what it is given to the letter', async () => {
    const text = `it's 界 "$HOME" \\' !! \\\n%s ~`;
    const result = await login.run('cat; echo wrong >&2; exit 3', { input: text });
    expect(result).toMatchObject({ stdout: text, stderr: 'wrong\n', exitCode: 3, signal: '' });
  });

  test('leaves nothing behind of a command that is stopped, whatever that has started', async () => {
    const sleep = longSleep();
    const stop = new AbortController();
    const ending = login.run(`trap '' TERM; timeout 999 ${sleep}; ${sleep}`, { signal: stop.signal });
    await until(() => expect(commandsWith(sleep)).toHaveLength(2));
    stop.abort();
    await expect(ending).rejects.toMatchObject({ name: 'AbortError', code: 'COMMAND_STOPPED' });
    expect(commandsWith(sleep)).toEqual([]);
  });
});

describe('a command', () => {
  let server: SshServer;
  let login: ServerLogin;
  beforeAll(async () => {
    server = await startSshServer();
    login = await ServerLogin.open(trustedOptions(server), never);
  });
  afterAll(async () => {
    await login.close();
    await server.stop();
  });

  test('is over when it says so, whoever has its outputs, and one left in the background lives on', async () => {
    const sleep = longSleep();
    const left = `(${sleep}; echo late) & echo ok`;
    expect(await login.run(left)).toMatchObject({ stdout: 'ok\n', exitCode: 0 });
    const news = await login.begin('left', left, { timeoutMs: 10_000 });
    expect(news).toMatchObject({ stdout: 'ok\n', exitCode: 0, isRunning: false });
    expect(commandsWith(sleep)).toHaveLength(2);
    await login.run(`pkill -f '${sleep}'`).catch(() => {});
  });

  test('that takes long outlives the wait for it and its connection, but no stop', async () => {
    const line = await startSlowLine(server.port, 1_000_000);
    const other = await ServerLogin.open(trustedOptions({ ...server, port: line.port }), never);
    const script = 'echo one; echo wrong >&2; until [ -e ready ]; do sleep 0.05; done; echo two; exit 3';
    const first = await other.begin('a', script, { timeoutMs: 300 });
    expect(first).toMatchObject({ exitCode: null, isRunning: true });
    await login.run('touch ready');
    const last = await other.waitFor('a', 10_000, never);
    expect(last).toMatchObject({ exitCode: 3, isRunning: false });
    // Output that came with the first result isn't repeated in the second.
    expect([first.stdout + last.stdout, first.stderr + last.stderr]).toEqual(['one\ntwo\n', 'wrong\n']);

    const sleep = longSleep();
    const stop = new AbortController();
    const stopped = other.begin('b', `trap '' TERM; ${sleep}`, { timeoutMs: 10_000, signal: stop.signal });
    await until(() => expect(commandsWith(sleep)).toHaveLength(1));
    stop.abort();
    await expect(stopped).rejects.toMatchObject({ code: 'COMMAND_STOPPED' });
    expect(commandsWith(sleep)).toEqual([]);

    const lasting = 'rm ready; until [ -e ready ]; do sleep 0.05; yes | head -n 50000; done; touch over';
    const lost = other.begin('c', lasting, { timeoutMs: 10_000 });
    await until(() => expect(existsSync(join(server.home, 'ready'))).toBe(false));
    line.close();
    await expect(lost).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN' });
    await login.run('sleep 0.2; touch ready');
    await until(() => expect(existsSync(join(server.home, 'over'))).toBe(true));
  });

  test('that is stopped may clean up after itself, and goes no further', async () => {
    const sleep = longSleep();
    const note = (name: string) => existsSync(join(server.home, name));
    const script = `(trap 'sleep 0.3; touch cleaned; exit' TERM; ${sleep}; touch next); touch further`;
    const begin = (signal: AbortSignal) => [
      () => login.run(script, { signal }),
      () => login.begin('clean', script, { timeoutMs: 10_000, signal }),
    ];
    for (const way of [0, 1]) {
      const stop = new AbortController();
      const stopped = begin(stop.signal)[way]?.();
      await until(() => expect(commandsWith(sleep)).toHaveLength(1));
      stop.abort();
      await expect(stopped).rejects.toMatchObject({ code: 'COMMAND_STOPPED' });
      expect([note('cleaned'), note('next'), note('further')]).toEqual([true, false, false]);
      await login.run('rm cleaned');
    }
  });

  test('that heeds no request to end is known to be over, also where each process starts late', async () => {
    const at = (name: string) => join(server.home, name);
    mkdirSync(at('tools'));
    writeFileSync(at('tools/sleep'), '#!/bin/sh\n/bin/sleep 0.05\nexec /bin/sleep "$@"\n', { mode: 0o755 });
    writeFileSync(at('.bashrc'), 'PATH=~/tools:$PATH\n');
    const sleep = longSleep();
    const stop = new AbortController();
    const script = `trap '' TERM; ${sleep}`;
    const limits = { timeoutMs: 60_000, signal: stop.signal };
    const ended = [login.run(script, limits), login.begin('late', script, limits)].map((command) =>
      expect(command).rejects.toMatchObject({ code: 'COMMAND_STOPPED' }),
    );
    await until(() => expect(commandsWith(sleep)).toHaveLength(2));
    stop.abort();
    await Promise.all(ended);
    expect(commandsWith(sleep)).toEqual([]);
    rmSync(at('.bashrc'));
  });

  test.each<[string, CommandOptions, Partial<CommandResult>]>([
    ['printf 12345', {}, { stdout: '12345', truncated: false, exitCode: 0 }],
    ['printf 123456', {}, { stdout: '12345', truncated: true }],
    [
      'seq 1000',
      { maxOutputChars: 10, keepsEnds: true },
      { stdout: '1\n2\n3\n[... 省略 997 行 ...]\n1000\n', truncated: true },
    ],
    ['printf 12345; yes | head -c 3000000 >&2', {}, { stdout: '12345', stderr: 'y\ny\ny', truncated: true }],
    ['kill -TERM $$', {}, { exitCode: null, signal: 'TERM' }],
    // The name of a file in another encoding, as older servers have them.
    ["printf '\udcfc' | od -An -tx1", {}, { stdout: ' fc\n' }],
    ['cat', {}, { stdout: '' }],
  ])('tells how it ended: %s', async (command, limits, result) => {
    expect(await login.run(command, { maxOutputChars: 5, ...limits })).toMatchObject(result);
  });

  test.each<[string, CommandOptions, object]>([
    ['', { timeoutMs: 300 }, { code: 'COMMAND_TIMEOUT', message: 'SSH 命令执行超时（300ms）' }],
    ['yes;', { maxOutputChars: 9, endsAtOutputLimit: true }, { code: 'COMMAND_OUTPUT_LIMIT' }],
  ])('that goes too far is killed: %s', async (command, limits, failure) => {
    const sleep = longSleep();
    await expect(login.run(`${command} ${sleep}`, limits)).rejects.toMatchObject(failure);
    expect(commandsWith(sleep)).toEqual([]);
  });

  test('ends with the session that it was asked for in', async () => {
    const session = await openFileSession(server);
    const sleep = longSleep();
    const ended = expect(session.run(`${sleep}; true`)).rejects.toMatchObject({ code: 'COMMAND_STOPPED' });
    await until(() => expect(commandsWith(sleep)).toHaveLength(1));
    await session.close('closed');
    expect(commandsWith(sleep)).toEqual([]);
    await ended;
  });

  test('that may not be cut in half goes on without those who wait for it', async () => {
    const note = (name: string) => join(server.home, name);
    const untilCut = (name: string) =>
      `touch ${name}; until [ -e go ]; do echo a; echo b >&2; sleep 0.1; done; touch ${name}-done; exit 3`;
    const line = await startSlowLine(server.port, 1_000_000);
    const cut = await ServerLogin.open(trustedOptions({ ...server, port: line.port }), never);
    const stop = new AbortController();
    const ended = [
      cut.run(untilCut('cut'), { runsToEnd: true }),
      login.run(untilCut('stopped'), { runsToEnd: true, signal: stop.signal }),
    ].map((command) => expect(command).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN' }));
    await until(() => expect(['cut', 'stopped'].map((name) => existsSync(note(name)))).not.toContain(false));
    stop.abort();
    line.close();
    await Promise.all(ended);
    const answer = login.run(`cat; ${untilCut('heard')}`, { runsToEnd: true, input: "it's" });
    await until(() => expect(existsSync(note('heard'))).toBe(true));
    writeFileSync(note('go'), '');
    expect(await answer).toMatchObject({ exitCode: 3, stdout: expect.stringMatching(/^it's(a\n)*$/) });
    const left = ['cut', 'stopped'].map((name) => note(`${name}-done`));
    await until(() => expect(left.map((path) => existsSync(path))).not.toContain(false));
  });

  test('ends with its line, but for what may not stop in the middle and what was sent to the background', async () => {
    const line = await startSlowLine(server.port, 1_000_000);
    const [sleep, job] = [longSleep(), longSleep()];
    const note = (name: string) => join(server.home, name);
    const cut = await ServerLogin.open(trustedOptions({ ...server, port: line.port }), never);
    await cut.run(`nohup ${job} >/dev/null 2>&1 &`);
    const ended = [
      cut.run(`${sleep}; touch killed`),
      cut.onServer((_, on) =>
        on.runToEnd('touch begun; until [ -e let-go ]; do sleep 0.1; done; touch done'),
      ),
    ].map((command) => expect(command).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN' }));
    await until(() => expect([commandsWith(sleep).length, existsSync(note('begun'))]).toEqual([1, true]));
    line.close();
    await Promise.all(ended);
    await until(() => expect(commandsWith(sleep)).toEqual([]));
    writeFileSync(note('let-go'), '');
    await until(() => expect(existsSync(note('done'))).toBe(true));
    expect(existsSync(note('killed'))).toBe(false);
    expect(commandsWith(job)).toHaveLength(1);
    await login.run(`pkill -f '${job}'`);
  });
});

test.each([
  ['ForceCommand echo "Only files here."', '服务器没有执行命令：Only files here.'],
  ['ForceCommand internal-sftp', '服务器没有执行命令：This service allows sftp connections only.'],
  ['MaxSessions 0', '服务器没有执行命令：(SSH) Channel open failure: open failed'],
])('a login that may run no commands says so: %s', async (rule, message) => {
  const server = await startSshServer({ config: [rule] });
  const login = await ServerLogin.open(trustedOptions(server), never);
  await expect(login.run('echo done')).rejects.toMatchObject({ code: 'COMMAND_NOT_RUN', message });
  await login.close();
  await server.stop();
});

test('a kill that nobody confirms leaves it open how the command ended', async () => {
  const server = await startScriptedServer({
    session: (session) => session.on('exec', (accept) => accept().resume()),
  });
  knownHosts().add(server, server.hostKey);
  const options = { ...baseOptions(server.host, server.port), username: 'me', password: PASSWORD };
  const login = await ServerLogin.open(options, never);
  await expect(login.run('true', { timeoutMs: 2000 })).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN' });
  await login.close();
  await server.close();
});
