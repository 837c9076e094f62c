/*
 * Runs transfer commands over a real SSH connection to a scripted server and checks how each
 * outcome is told. The server reads the command's text as its script, so each row of the table
 * picks both the behaviour and the expected result. All rows share one connection, opened before
 * the first and closed after the last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { PASSWORD, type ScriptedServer, startScriptedServer } from '../../../test/peers/scripted_ssh';
import { knownHosts } from '../host_key/known_hosts';
import { logIn, type SshConnection } from '../ssh/connection';
import { baseOptions } from '../ssh/options';
import { runTransferCommand } from './remote_command';

let handles: Handles;
let server: ScriptedServer;
let connection: SshConnection;
/** Its commands say what becomes of them: an exit code, or what a kill does. */
beforeAll(async () => {
  handles = openHandles();
  server = await startScriptedServer({
    session(session) {
      session.on('exec', (accept, _, { command }) => {
        const channel = accept();
        const end = (code: number) => {
          channel.exit(code);
          channel.end();
        };
        // The exit code 137 sent after a signal counts as an end, so the stop is told as canceled;
        // "is deaf" never closes its channel.
        if (/^\d+$/.test(command)) end(Number(command));
        else session.on('signal', () => command === 'obeys' && end(137));
      });
    },
  });
  knownHosts().add(server, server.hostKey);
  const login = { username: 'me', password: PASSWORD };
  connection = await logIn({ ...baseOptions(server.host, server.port), ...login });
});
afterAll(async () => {
  connection?.close();
  await server?.close();
  handles.close();
});

test.each([
  ['0', 'done'],
  ['2', 'SFTP_TRANSFER_FAILED'],
  ['obeys', 'SFTP_TRANSFER_CANCELED'],
  ['is deaf', 'SFTP_TRANSFER_UNKNOWN'],
])('a command that %s is told as %s', async (command, expected) => {
  // Numeric commands get a signal that never aborts. The others are aborted after 100 ms, and "is
  // deaf" then uses up the 1500 ms kill limit.
  const signal = /^\d/.test(command) ? new AbortController().signal : AbortSignal.timeout(100);
  const outcome = runTransferCommand(connection.client, command, signal).then(
    () => 'done',
    (error) => error.message,
  );
  expect(await outcome).toBe(expected);
});
