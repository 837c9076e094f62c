import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { totalmem } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { callTool, lookFirst, saveServer } from '../../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../../../test/peers/sshd';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import { addHost } from '../../../hosts/hosts';
import { systemSnapshotTool } from './system_snapshot';
import { prepareTerminalExecInput, terminalContextTool, terminalExecTool } from './terminal';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

const missingCapability = 'no tool does this';

describe.each([
  ['/bin/bash', 'bash'],
  ['/usr/bin/zsh', 'zsh'],
  ['/usr/bin/fish', 'bash'],
  ['/bin/tcsh', 'bash'],
])('on a server with %s', (shell, reader) => {
  let server: SshServer;
  let host: AgentResourceRef;
  beforeAll(async () => {
    server = await startSshServer({ shell });
    host = saveServer(server);
  });
  afterAll(() => server.stop());

  const exec = (command: string, fields: object = {}) =>
    callTool(terminalExecTool, { command, missingCapability, ...fields }, [host]);

  test(`a command runs to the letter, read by ${reader}`, async () => {
    const text = `it's "$HOME" \\' ! 界`;
    const command = `echo "$\{0##*/}"; pwd; cat <<'end' # a comment\n${text}\nend\n`;
    expect(await exec(command, { cwd: '/usr/lib' })).toMatchObject({
      ok: true,
      data: { cwd: '/usr/lib', execution: { stdout: `${reader}\n/usr/lib\n${text}\n`, exitCode: 0 } },
    });
  });

  test('nobody else on the server reads the command in a list of processes', async () => {
    const command = 'cat; cat /proc/$$/cmdline; : # hunter2';
    const { data } = await exec(command);
    const { stdout } = (data as { execution: { stdout: string } }).execution;
    expect(stdout).toContain('eval');
    expect(stdout).not.toContain('hunter2');
  });

  test('the exit code says whether a command is done; of a long output both ends are told', async () => {
    expect(await exec('exit 3')).toMatchObject({ ok: false, error: '命令退出码：3' });
    expect((await exec('if true; then')).ok).toBe(false);
    expect(await exec('pwd', { cwd: '/nowhere' })).toMatchObject({
      ok: false,
      data: { execution: { stdout: '' } },
    });
    expect(await exec('seq 1000', { maxOutputChars: 1024 })).toMatchObject({
      ok: true,
      data: {
        execution: { stdout: expect.stringMatching(/^1\n2\n.*省略 \d+ 行.*\n1000\n$/s), truncated: true },
      },
    });
  });

  test('a command runs in the folder that its card names, and in none that a link leads to', async () => {
    const real = join(server.home, 'gold');
    const link = join(server.home, 'tmpfiles');
    mkdirSync(real);
    symlinkSync(real, link);
    const args = { command: 'rm -f ./*', missingCapability, cwd: link };
    const refusal = `请改用真实路径：${real}`;
    await expect(lookFirst(terminalExecTool, args, [host])).rejects.toThrow(refusal);
    expect(await exec('pwd', { cwd: link })).toMatchObject({
      ok: false,
      error: `路径经过符号链接，${refusal}\n`,
    });
    expect(await exec('pwd', { cwd: real })).toMatchObject({ ok: true });
  });

  test('a command outlives the wait for it, and its number waits for more', async () => {
    const command = 'echo one; until [ -e go ]; do sleep 0.1; done; echo two; exit 3';
    const first = await exec(command, { timeoutMs: 1000 });
    const { running } = first.data as { running: number };
    expect(first).toMatchObject({ ok: true, data: { status: 'running' } });
    writeFileSync(join(server.home, 'go'), '');
    const waitFor = () => callTool(terminalExecTool, { waitFor: running }, [host]);
    const last = await waitFor();
    expect(last).toMatchObject({ ok: false, error: '命令退出码：3', data: { execution: { exitCode: 3 } } });
    // Each word is given only once, however slowly the first one came.
    const said = [first, last].map(
      ({ data }) => (data as { execution: { stdout: string } }).execution.stdout,
    );
    expect(said.join('')).toBe('one\ntwo\n');
    await expect(waitFor()).rejects.toThrow(`没有编号为 ${running} 的运行中命令`);
  });

  test('a snapshot has figures and every section', async () => {
    const { ok, data } = await callTool(systemSnapshotTool, {}, [host]);
    const { metrics, execution } = data as { metrics: object; execution: { stdout: string } };
    expect(ok).toBe(true);
    expect(metrics).toMatchObject({ hostname: expect.anything(), memtotal_bytes: totalmem() });
    const sections = [...execution.stdout.matchAll(/^## (\w+)\n./gm)].map(([, name]) => name);
    expect(sections).toEqual(['metrics', 'uname', 'uptime', 'disk', 'memory', 'listeners', 'top_processes']);
  });
});

test('the model is told of a saved host, and of none of its secrets', async () => {
  const fields = { name: 'web', host: 'web.example', port: 22, osType: 0, proxyType: 0 };
  const { id } = addHost({ ...fields, auType: 0, user: 'me', pass: 'secret' });
  const { data } = await callTool(terminalContextTool, {}, [{ kind: 'terminal', connectionId: id }]);
  expect(data).toMatchObject({ id, name: 'web', host: 'web.example', user: 'me', usesCredential: false });
  expect(JSON.stringify(data)).not.toContain('secret');
});

test('what is given for a command is checked before anything runs', () => {
  const prepare = (fields: object) =>
    prepareTerminalExecInput({ command: 'uname -a', missingCapability: ` ${missingCapability} `, ...fields });
  expect(prepare({})).toEqual({
    command: 'uname -a',
    missingCapability,
    timeoutMs: 30_000,
    maxOutputChars: 65_536,
  });
  expect(prepare({ cwd: '/', command: ' ls ' })).toMatchObject({ cwd: '/', command: ' ls ' });
  for (const [fields, refusal] of [
    [{ command: 'a\0' }, 'Terminal 命令不合法'],
    [{ command: 'a'.repeat(8193) }, 'Terminal 命令不合法'],
    [{ missingCapability: ' ' }, '必须说明专用工具缺失的能力'],
    [{ missingCapability: 'a\nb' }, '必须说明专用工具缺失的能力'],
    [{ cwd: 'tmp' }, 'Terminal 工作目录必须是合法绝对路径'],
    [{ cwd: '/srv/app/' }, 'Terminal 工作目录必须是规范绝对路径'],
    [{ cwd: '/srv/./app' }, 'Terminal 工作目录必须是规范绝对路径'],
    [{ timeoutMs: 120_001 }, 'Terminal 命令超时范围不合法'],
    [{ maxOutputChars: 1.5 }, 'Terminal 命令输出上限不合法'],
  ] as const)
    expect(() => prepare(fields)).toThrow(refusal);
});

test('a program that only checks its settings is no command like others', () => {
  const riskOf = (command: string) => terminalExecTool.riskOf?.({ command });
  for (const command of ['nginx -t', '/usr/sbin/nginx -t 2>&1', 'sshd -t', 'apachectl configtest'])
    expect([command, riskOf(command)]).toEqual([command, 'controlled']);
  for (const command of ['nginx -t; id', 'nginx -t -c /tmp/a', '/tmp/nginx -t', 'nginx -t\nid', 'nginx'])
    expect([command, riskOf(command)]).toEqual([command, 'destructive']);
});
