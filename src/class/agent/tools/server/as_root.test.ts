/*
 * Checks when tools use root and what they say when they lack it. The commands `sudo`, `id`,
 * `systemctl` and `journalctl` are replaced on a test server, so each answer can be staged. The
 * steps build on each other: later ones rely on the replaced commands and the log of earlier ones.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import { fileListTool } from '../remote_files';
import { fileReadTool } from './file_read';
import { packageActionTool } from './packages';
import { serviceActionTool } from './service_action';
import { journalQueryTool } from './services';
import { terminalExecTool } from './terminal';

let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
});

test('a refusal names the way to root, which commands and files take only when they are told to', async () => {
  const path = server.make('closed', 'secret', 0o000);
  const folder = server.makeFolder('closed folder', 0o000);
  server.replaceCommand('systemctl', 'true');
  server.replaceCommand('journalctl', 'echo "Hint: You are currently not seeing messages" >&2');
  const refused = [
    server.call(fileReadTool, { path }),
    server.call(fileListTool, { path: folder }),
    server.call(journalQueryTool, { service: 'web' }),
  ];
  // A tool may refuse by throwing or by a result with an error. Both become text here, so one
  // check fits both.
  const told = refused.map((call) => call.then(({ ok, error }) => `${ok} ${error}`, String));
  for (const refusal of await Promise.all(told)) expect(refusal).toContain('asRoot: true');
  const command = 'echo "root: $AS_ROOT"';
  const exec = (fields: object) =>
    server.call(terminalExecTool, { command, missingCapability: 'none', ...fields });
  // This `sudo` wants a password, which nobody can type here, so the call must fail with advice
  // for the user.
  server.replaceCommand('sudo', 'echo "sudo: a password is required" >&2; exit 1');
  const list = () => server.call(fileListTool, { path: server.folder, asRoot: true });
  for (const call of [() => exec({ asRoot: true }), list])
    await expect(call()).rejects.toThrow('让用户自己执行');
  const log = server.path('sudo log');
  // Logs its arguments, drops the two options and runs the rest with a mark that shows it came
  // through `sudo`.
  server.replaceCommand('sudo', `echo "$*" >>'${log}'; shift 2; AS_ROOT=yes exec "$@"`);
  expect((await exec({})).data.execution).toMatchObject({ stdout: 'root: \n' });
  expect((await exec({ asRoot: true })).data.execution).toMatchObject({ stdout: 'root: yes\n' });
  expect(await list()).toMatchObject({ ok: true });
  // Two lines for three calls: the one without `asRoot` never reached `sudo`.
  expect(readFileSync(log, 'utf8')).toMatch(/^-n -H sh\n-n -H \/.*sftp-server\n$/);
  // Whoever is root needs no `sudo`, which many of their servers lack.
  server.replaceCommand('id', 'echo 0');
  expect((await exec({ asRoot: true })).data.execution).toMatchObject({ stdout: 'root: \n' });
  expect(await list()).toMatchObject({ ok: true });
  // The two old lines and the empty rest after the last line break, so root's calls added nothing.
  expect(readFileSync(log, 'utf8').split('\n')).toHaveLength(3);
  // Nobody is asked for a yes that can only lead to the same question as root.
  server.replaceCommand('id', '[ "$1" = -u ] && echo 1000 || echo me sudo');
  // With this `id` the account is no longer root but belongs to the group `sudo`. The refusal must
  // come already from `lookFirst`.
  for (const [tool, args] of [
    [serviceActionTool, { service: 'web', action: 'restart' }],
    [packageActionTool, { name: 'web', action: 'install' }],
  ] as const)
    await expect(server.lookFirst(tool, args)).rejects.toThrow('asRoot: true');
});
