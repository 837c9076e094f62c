import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { alive, LEAVES_OUTSIDERS, STARTED_MS } from '../../../../../test/peers/processes';
import { wslCall } from '../../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../../test/peers/wsl_launcher';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext } from '../calls/call_context';
import { prepareWslCommand } from './command';
import { prepareWslDirectory, queryWslDirectory } from './directory';

describe.skipIf(!canBeGuest)('in a distribution', () => {
  const launcher = new WslLauncher();
  const { folder } = launcher;
  let call: LocalNativeCallContext;
  beforeAll(async () => {
    call = await wslCall(launcher, folder);
  });
  afterAll(() => launcher.remove());

  const { signal } = new AbortController();
  const prepare = (command: string, fields: object = {}, context = call) =>
    prepareWslCommand(context, { command, cwd: '.', missingCapability: 'nothing else builds it', ...fields });
  const run = async (command: string, fields?: object) => (await prepare(command, fields)).execute(signal);
  const failed = (error: string, status = 'failed') => ({
    ...{ ok: false, error },
    data: {
      ...{ status, code: error, exitCode: null, stdout: '', stderr: '', truncated: false },
      ...{ outputInvalid: false, durationMs: 0 },
    },
  });

  test('a command runs once, with the fixed variables and no input', async () => {
    const prepared = await prepare(`printf '中文😀'; cat; pwd >&2; env | cut -d= -f1 | sort | xargs >&2`);
    const { arguments: args } = prepared;
    expect(args).toMatchObject({ cwd: folder, timeoutMs: 30_000, maxOutputChars: 65_536 });
    expect((await prepareWslCommand(call, args)).arguments).toEqual(args);
    const data = { status: 'completed', exitCode: 0, stdout: '中文😀', truncated: false, cwd: folder };
    const stderr = `${folder}\nHOME LANG LC_ALL PATH PWD SHELL TEMP TMP TMPDIR\n`;
    expect(await prepared.execute(signal)).toMatchObject({ ok: true, data: { ...data, stderr } });
    expect(await prepared.execute(signal)).toEqual(failed('LOCAL_AGENT_REQUEST_CONFLICT'));
  });

  test('nobody else in the distribution reads the command in a list of processes', async () => {
    const { data } = await run('cat /proc/$$/cmdline; ls /proc/$$/fd # hunter2');
    const { stdout } = data as { stdout: string };
    expect(stdout).toContain('eval');
    expect(stdout).not.toContain('hunter2');
  });

  test.each<[string, object, string, object]>([
    ['echo a; exit 17', {}, 'INTERNAL_ERROR', { status: 'failed', exitCode: 17, stdout: 'a\n' }],
    ['kill -9 $$', {}, 'INTERNAL_ERROR', { status: 'failed', exitCode: null }],
    // These kill the command's whole process group, to which the program that runs it belongs, too.
    ['kill 0', {}, 'INTERNAL_ERROR', { status: 'failed', exitCode: null }],
    ['kill -9 0', {}, 'INTERNAL_ERROR', { status: 'failed', exitCode: null }],
    ['echo a; sleep 900', { timeoutMs: STARTED_MS }, 'TIMED_OUT', { status: 'timed_out', stdout: 'a\n' }],
  ])('%j tells how it ended', async (command, fields, code, data) => {
    expect(await run(command, fields)).toMatchObject({ ok: false, error: `LOCAL_AGENT_${code}`, data });
  });

  test('one that prints more than there is room for runs to its end, and both ends are told', async () => {
    const { ok, data } = await run('seq 100000; echo 😀; exit 3', { maxOutputChars: 1024 });
    expect({ ok, data }).toMatchObject({ ok: false, data: { exitCode: 3, truncated: true } });
    expect((data as { stdout: string }).stdout).toMatch(/^1\n2\n.*\n\[\.{3} .* \.{3}\]\n.*\n100000\n😀\n$/s);
  });

  test.each([
    ['ends', 'exit 0', {}],
    ['takes too long', 'sleep 900', { timeoutMs: STARTED_MS }],
  ])('nothing is left of one that %s', async (_, end, fields) => {
    const { data } = await run(`${LEAVES_OUTSIDERS} sleep 900 & echo $!; ${end}`, fields);
    const ids = (data as { stdout: string }).stdout.trim().split('\n').map(Number);
    expect(ids).toHaveLength(4);
    expect(alive(ids)).toEqual([]);
  });

  test('a folder is bound as it was found, and never replaced by another one', async () => {
    const selected = join(folder, 'selected');
    mkdirSync(selected);
    symlinkSync(selected, join(folder, 'link'));
    const prepared = await prepare('touch ../ran', { cwd: 'link' });
    expect(prepared.arguments).toMatchObject({ cwd: selected });
    renameSync(selected, join(folder, 'moved'));
    mkdirSync(selected);
    await expect(prepareWslCommand(call, prepared.arguments)).rejects.toThrow('DIRECTORY_INVALID');
    expect(await prepared.execute(signal)).toEqual(failed('LOCAL_AGENT_DIRECTORY_INVALID'));
  });

  test('the home folder is found, and no path that leads nowhere', async () => {
    const { executable } = launcher;
    const query = (path: string | null) =>
      queryWslDirectory({ executable, distribution: 'a', signal, assertCurrent: () => undefined, path });
    expect((await query(null)).cwd).toMatch(/^\//);
    for (const path of ['relative', '/missing', '/etc/passwd'])
      await expect(query(path)).rejects.toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
    const started = { ...call, executable: '/missing' };
    for (const cwd of ['C:\\Windows', 'c:/Windows', '\\\\server\\share', 'a\0b', ''])
      await expect(prepareWslDirectory(started, { cwd })).rejects.toThrow('DIRECTORY_INVALID');
    for (const cwdIdentity of [null, 'A'.repeat(64)])
      await expect(prepareWslDirectory(started, { cwdIdentity })).rejects.toThrow('DIRECTORY_INVALID');
  });

  test('nothing runs in a distribution that is no longer the same', async () => {
    const verify = vi.fn(async () => undefined);
    const wsl = { distribution: 'Ubuntu Work', guestIdentity: call.wsl?.guestIdentity ?? '', verify };
    const commands = await Promise.all([1, 2, 3].map(() => prepare('touch ran', {}, { ...call, wsl })));
    verify.mockRejectedValue(new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_CHANGED'));
    for (const command of commands)
      expect(await command.execute(signal)).toEqual(failed('LOCAL_AGENT_ENVIRONMENT_CHANGED'));
    await expect(prepare('true', {}, { ...call, wsl })).rejects.toThrow('ENVIRONMENT_CHANGED');
    // The calls before have given their places back.
    expect(await run('ls')).toMatchObject({ ok: true, data: { stdout: expect.not.stringContaining('ran') } });
  });
});
