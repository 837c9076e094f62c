/*
 * Logs in to a test server that both tests share, and judges the result by the library's trace
 * lines in one test and by the rejection in the other.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { trustedOptions } from '../../../test/peers/file_session';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { logIn } from './connection';

let server: SshServer;
shareServer(startSshServer, (started) => {
  server = started;
});

test('a login and its files wait for four answers, and not for eight', async () => {
  const steps: string[] = [];
  const trace = (line: string) => steps.push(line);
  const connection = await logIn(trustedOptions(server, { trace }));
  await new Promise<void>((opened, fail) => {
    connection.client.sftp((error) => (error ? fail(error) : opened()));
  });
  connection.destroy();
  // Gives the index of the first trace line that contains the step, or -1 when no line does, so -1
  // below means that the step didn't happen.
  const at = (step: string) => steps.findIndex((line) => line.includes(step));
  expect(at('Sending USERAUTH_REQUEST (none)')).toBeLessThan(at('Received SERVICE_ACCEPT'));
  expect(at('(publickey -- check)')).toBe(-1);
  expect(at('Received EXTENDED_REPLY')).toBe(-1);
});

test('a key that the server refuses is told as a refused login', async () => {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  // The key pair is made afresh for this test, so the server can't know it and has to refuse the
  // login.
  const other = privateKey.export({ type: 'pkcs1', format: 'pem' }).toString();
  const login = logIn(trustedOptions(server, { privateKey: other }));
  await expect(login).rejects.toMatchObject({ cause: { level: 'client-authentication' } });
});
