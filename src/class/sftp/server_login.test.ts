/*
 * Checks against a real SSH server that one login carries commands and file requests together, and
 * that its abort signal ends it at any stage. The tests share the server, so they compare its log
 * before and after and must leave it answering.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { trustedOptions } from '../../../test/peers/file_session';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { readText, writeText } from './content';
import { ServerLogin } from './server_login';

let server: SshServer;
shareServer(startSshServer, (started) => {
  server = started;
});

test('files and commands are there without a page, over one connection', async () => {
  // Splitting gives one part more than there are matches, so an empty log counts as 1; only the
  // difference between two counts means anything.
  const connections = () => server.log().split('Connection from').length;
  const before = connections();
  const login = await ServerLogin.open(trustedOptions(server), new AbortController().signal);
  const file = join(server.home, 'file');
  await login.run('echo old >file; mkdir empty full; touch full/one');
  await writeText(login.onServer, file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');
  expect(await readText(login.onServer, file)).toMatchObject({ text: 'new' });
  const remove = (name: string) => login.onServer((files) => files.removeDirectory(join(server.home, name)));
  await remove('empty');
  // The refusal concerns this request alone: the `ls` below still runs over the same login.
  await expect(remove('full')).rejects.toThrow('服务器未能完成操作');
  expect((await login.run('ls')).stdout).toBe('file\nfull\n');
  await login.close();
  expect(connections()).toBe(before + 1);
});

test('whatever a server that stands still was asked for ends with a cancel', async () => {
  const cancel = new AbortController();
  const login = await ServerLogin.open(trustedOptions(server), cancel.signal);
  // Opens the file session while the server still answers, so that the request after the freeze
  // waits for a `stat` and not for the session.
  await login.onServer((files) => files.stat('/'));
  server.freeze();
  const asked = login.onServer((files) => files.stat('/'));
  cancel.abort();
  await expect(asked).rejects.toThrow();
  server.thaw();
});

test('a login that was cancelled before never reaches the server', async () => {
  const connections = () => server.log().split('Connection from').length;
  const before = connections();
  const transport = new PassThrough();
  await expect(
    ServerLogin.open(trustedOptions(server, { transport }), AbortSignal.abort()),
  ).rejects.toThrow();
  // The login owns the transport it is given, even when it fails before using it.
  expect(transport.destroyed).toBe(true);
  expect(connections()).toBe(before);
});
