import { execFileSync } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canMount, diskOfNoSize, smallDisk } from '../../../test/peers/bad_disks';
import { openFileSession } from '../../../test/peers/file_session';
import type { Handles } from '../../../test/peers/handles';
import { startSocksProxy } from '../../../test/peers/proxies';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { createProxySocket } from '../proxy/proxy_socket';
import { SftpSession } from '../sftp/session';
import { baseOptions } from '../ssh/options';
import { openNotices, trust } from '../trust/notices';
import { fileThread } from './file_thread';

let handles: Handles;
let server: SshServer;
shareServer(startSshServer, (started, opened) => {
  server = started;
  handles = opened;
});

test('a way that was opened before carries the files, and its end is theirs', async () => {
  const proxy = await startSocksProxy();
  const way = { type: 'socks5', host: proxy.host, port: proxy.port, username: '', password: '' } as const;
  const transport = await createProxySocket(way, server.host, server.port);
  const session = await openFileSession(server, server.port, { transport });
  const text = 'some text '.repeat(300_000);
  writeFileSync(join(server.home, 'file'), text);
  const { files } = session;
  const parts = await files?.withFile(join(server.home, 'file'), 'read', (file) =>
    Promise.all([0, 1, 2].map((part) => files.read(file, part * 200_000, 200_000))),
  );
  expect(parts?.join('')).toBe(text.slice(0, 600_000));
  expect(proxy.targets).toEqual([`${server.host}:${server.port}`]);
  await proxy.close();
  await until(() => expect(session.ended.aborted).toBe(true));
  expect(transport.destroyed).toBe(true);
});

test('a server whose start files print something opens its files, and one that only prints says what', async () => {
  const startFile = join(server.home, '.bashrc');
  writeFileSync(startFile, 'echo Welcome to 北京; seq 2000');
  const session = await openFileSession(server);
  expect(await session.files?.find(startFile)).toBeTruthy();
  session.disconnect();
  writeFileSync(startFile, 'yes Menu');
  await expect(openFileSession(server)).rejects.toThrow();
  expect(handles.events('sftp').at(-1)).toMatchObject({ message: expect.stringContaining('输出了：Menu') });
  rmSync(startFile);
});

test('a server that nobody knows is asked about before it gets a secret', async () => {
  const stranger = await startSshServer();
  const session = new SftpSession('2');
  const { user: username, privateKey } = stranger;
  session.begin({
    ...baseOptions(stranger.host, stranger.port),
    username,
    privateKey,
  });
  await until(() => expect(openNotices()).toHaveLength(1));
  expect(stranger.log()).not.toContain('publickey');
  trust(openNotices()[0]?.id ?? '');
  await until(() => expect(session.files).toBeDefined());
  session.disconnect();
  await stranger.stop();
});

test.runIf(canMount())('of a disk that tells no size, nobody knows that it is full', async () => {
  const [small, disk] = [smallDisk(), diskOfNoSize()];
  // A server that was started before the disks were mounted doesn't see them.
  const later = await startSshServer();
  try {
    const session = await openFileSession(later);
    expect(await session.files?.freeBytes(small.path)).toBe(32 * 1024);
    expect(await session.files?.freeBytes(disk.path)).toBeNull();
    session.disconnect();
  } finally {
    await later.stop();
    for (const { end } of [small, disk]) end();
  }
});

test('a local file that opens after its session has ended can be closed', async () => {
  const session = await openFileSession(server);
  const { client } = session;
  const pipe = join(handles.userData, 'pipe');
  execFileSync('mkfifo', [pipe]);
  const opening = client?.call('openLocalFile', [pipe, 'r']);
  session.disconnect();
  // The thread works in order: once it has opened another session, it has ended this one.
  await openFileSession(server).then((next) => next.disconnect());
  writeFileSync(pipe, '');
  await client?.call('closeLocalFile', [(await opening)?.id ?? 0]);
});

test('when the thread ends, so do its sessions and whatever they were asked; the next one has a new thread', async () => {
  const session = await openFileSession(server);
  const { files } = session;
  server.freeze();
  const asked = files?.stat('/');
  void fileThread().worker.terminate();
  await expect(asked).rejects.toThrow('has ended');
  expect(session.ended.aborted).toBe(true);
  await expect(files?.stat('/')).rejects.toThrow('has ended');
  server.thaw();
  const next = await openFileSession(server);
  expect((await next.files?.stat('/'))?.isDirectory()).toBe(true);
  next.disconnect();
});
