/*
 * Runs real commands through `runOnce` on one SSH server, which starts before the tests and stops
 * after them. The table covers commands that end by themselves, with their outputs, exit codes and
 * signals. The second test covers those that are ended from outside, which must reject with the
 * reason.
 */
import { PassThrough } from 'node:stream';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { type CommandLimits, runOnce } from './command';
import { baseOptions, type SshConnectOptions } from './options';

let handles: Handles;
let server: SshServer;
let options: SshConnectOptions;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer();
  const { host, port, user: username, privateKey } = server;
  server.trustIn(handles.userData);
  options = { ...baseOptions(host, port), username, privateKey };
});
afterAll(async () => {
  await server.stop();
  handles.close();
});

const run = (command: string, limits?: CommandLimits) => runOnce(options, command, limits);

test.each([
  ['echo 界; printf wrong >&2; exit 3', { stdout: '界\n', stderr: 'wrong', exitCode: 3, signal: '' }],
  ['kill -TERM $$', { exitCode: null, signal: 'TERM' }],
  ['printf 12345', { stdout: '12345', truncated: false }],
  ['printf 123456', { stdout: '12345', truncated: true }],
  ['printf 12345; yes | head -c 3000000 >&2', { stdout: '12345', stderr: 'y\ny\ny', truncated: true }],
])('%s', async (command, result) => {
  // The limit counts characters and holds for each output by itself: `wrong` has five and stays
  // whole, while 123456 loses its 6 and sets `truncated`. Fields that a row leaves out aren't
  // compared.
  expect(await run(command, { maxOutputChars: 5 })).toMatchObject(result);
});

test('a command that is cancelled, too slow or cut off ends at once and says why', async () => {
  // Splitting gives one piece more than there are connections, which doesn't matter, since only
  // two such counts are compared.
  const connectionsBefore = server.log().split('Connection from').length;
  const transport = new PassThrough();
  // The signal has fired before the call, so the given transport must be destroyed and no
  // connection may reach the server.
  const late = runOnce({ ...options, transport }, 'true', { signal: AbortSignal.abort() });
  await expect(late).rejects.toMatchObject({ name: 'AbortError' });
  expect(transport.destroyed).toBe(true);
  expect(server.log().split('Connection from').length).toBe(connectionsBefore);

  const cancel = new AbortController();
  const cancelled = run('sleep 60', { signal: cancel.signal });
  // Unlike the case above, this abort comes while the call is already under way.
  setTimeout(() => cancel.abort(), 200);
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', message: 'SSH 命令已取消' });
  await expect(run('sleep 60', { timeoutMs: 300 })).rejects.toThrow('SSH 命令执行超时（300ms）');
  // The shell's parent is the process that holds the connection.
  await expect(run('kill -9 $PPID; sleep 60')).rejects.toThrow('Connection closed');
});
