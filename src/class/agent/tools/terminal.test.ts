import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { callOnServer } from '../../../../test/peers/agent_tools';
import { trustedOptions } from '../../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { ServerLogin } from '../../ssh/server_login';
import { systemSnapshotTool } from './system_snapshot';
import { prepareTerminalExecInput, terminalExecTool } from './terminal';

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
  let login: ServerLogin;
  beforeAll(async () => {
    server = await startSshServer({ shell });
    login = await ServerLogin.open(trustedOptions(server), new AbortController().signal);
  });
  afterAll(async () => {
    await login.close();
    await server.stop();
  });

  const exec = (command: string, fields: object = {}) =>
    callOnServer(terminalExecTool, login, { command, missingCapability, ...fields });

  test(`a command runs to the letter, read by ${reader}`, async () => {
    const text = `it's "$HOME" \\' ! 界`;
    const command = `echo "$\{0##*/}"; pwd; cat <<'end' # a comment\n${text}\nend\n`;
    expect(await exec(command, { cwd: '/usr/lib' })).toMatchObject({
      ok: true,
      data: { command, execution: { stdout: `${reader}\n/usr/lib\n${text}\n`, exitCode: 0 } },
    });
  });

  test('a command that fails, or of which the output was cut, is never told as done', async () => {
    expect(await exec('exit 3')).toMatchObject({ ok: false, error: '命令退出码：3' });
    expect((await exec('if true; then')).ok).toBe(false);
    expect(await exec('pwd', { cwd: '/nowhere' })).toMatchObject({
      ok: false,
      data: { execution: { stdout: '' } },
    });
    expect(await exec('yes | head -n 1000', { maxOutputChars: 1024 })).toMatchObject({
      ok: false,
      error: 'Terminal 命令输出超过上限，结果不完整',
      data: { execution: { exitCode: 0, truncated: true } },
    });
  });

  test('a snapshot has figures and every section', async () => {
    const { ok, data } = await callOnServer(systemSnapshotTool, login);
    const { metrics, execution } = data as { metrics: object; execution: { stdout: string } };
    expect(ok).toBe(true);
    expect(metrics).toMatchObject({ hostname: expect.anything(), memtotal_bytes: expect.any(Number) });
    const sections = [...execution.stdout.matchAll(/^## (\w+)\n./gm)].map(([, name]) => name);
    expect(sections).toEqual(['metrics', 'uname', 'uptime', 'disk', 'memory', 'listeners', 'top_processes']);
  });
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
