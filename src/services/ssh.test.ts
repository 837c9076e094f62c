/*
 * Runs the `Ssh` service against a scripted server and checks both ways in which it reports: the
 * result that a call returns, and the status events that follow. Before each test the handles are
 * opened, a server is started and its key is made known. What reaches the server's shell is
 * gathered in `typed` and `sizes`, which are not emptied between tests. Since events and server
 * data arrive after the call, the checks that wait for them poll with `until`.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../test/peers/handles';
import { PASSWORD, type ScriptedServer, startScriptedServer } from '../../test/peers/scripted_ssh';
import { accessTo } from '../../test/peers/sshd';
import { until } from '../../test/peers/until';
import { insertRow } from '../class/database/rows';
import { localIpcAuthority } from '../class/page_document/caller';
import { ssh2 } from '../class/ssh/library';
import { knownHosts } from '../class/trust/known_hosts';
import { requireHandle } from '../common/common';
import { releaseForQuit } from '../common/quit';
import { Terminal } from '../entity/terminal';
import type { HostAccess } from '../types/saved_host';
import { Ssh } from './ssh';

let handles: Handles;
let server: ScriptedServer;
let host: HostAccess;
const sizes: unknown[] = [];
const typed: string[] = [];
beforeEach(async () => {
  handles = openHandles();
  server = await startScriptedServer({
    session: (session) => session.on('window-change', (_accept, _reject, info) => sizes.push(info)),
    shell: (channel) => channel.on('data', (text: Buffer) => typed.push(String(text))),
  });
  // With the key known beforehand, a connection doesn't have to ask about it.
  knownHosts().add(server, server.hostKey);
  host = accessTo(server);
});
afterEach(async () => {
  // Awaited first, so that the program lets go of its sessions while the server and the handles
  // are still there.
  await releaseForQuit();
  await server.close();
  handles.close();
});

function endDocument(): void {
  localIpcAuthority.prepare(1, 'http://localhost/');
  localIpcAuthority.commit(1, 'http://localhost/');
  localIpcAuthority.invalidate(1);
}

/**
 * Resolves as soon as the session has an id, which is before its shell is open. A test that needs
 * the shell must wait for status 1.
 */
async function open(): Promise<string> {
  const result = await Ssh.connection(host);
  if (!result.ok) throw new Error(result.error);
  return result.data;
}

/**
 * Reads the recorded events anew on each call, so `until` can poll it. The empty array drops
 * events of other types and sessions.
 */
const statusesOf = (id: string) =>
  handles
    .events('ssh')
    .flatMap((event) => (event.type === 'status' && event.termId === id ? event.status : []));

test('a session takes keys and sizes while its shell is open', async () => {
  const id = await open();
  // Early text is dropped but still answered with success, while an early size is refused. The
  // exact lists in `typed` and `sizes` below show that neither arrives later.
  expect(Ssh.input(id, 'lost')).toMatchObject({ ok: true });
  expect(Ssh.setWindow(id, 40, 120, 1200, 800)).toEqual({ ok: false, error: '服务器已断开，请重新连接' });
  await until(() => expect(statusesOf(id)).toEqual([0, 1]));
  Ssh.input(id, 'ls 界\r');
  Ssh.setWindow(id, 40, 120, 1200, 800);
  await until(() => expect(typed).toEqual(['ls 界\r']));
  await until(() => expect(sizes).toEqual([{ rows: 40, cols: 120, width: 1200, height: 800 }]));

  Ssh.disconnect(id);
  expect(Ssh.disconnect(id)).toMatchObject({ ok: true });
  expect(Ssh.input(id, 'x')).toEqual({ ok: false, error: '服务器已断开，请重新连接' });
  expect(statusesOf(id)).toEqual([0, 1]);
});

test('when the page has gone, every session ends, the one still on its way through a jump host too', async () => {
  const live = [await open(), await open()];
  await until(() =>
    expect(live.map(statusesOf)).toEqual([
      [0, 1],
      [0, 1],
    ]),
  );
  const silent = await startScriptedServer({ answersLogins: false });
  knownHosts().add(silent, silent.hostKey);
  const jump = { id: 'jump', host: silent.host, port: silent.port, user: 'me', pass: 'x' };
  requireHandle('dataSource').transaction((tx) => insertRow(tx, Terminal, jump));
  const waiting = Ssh.connection({ ...host, proxyType: 2, jumpId: 'jump' });
  // Waits until the jump host has been reached, so that the call is under way when the page goes.
  await until(() => expect(silent.connections).toHaveLength(1));

  endDocument();
  expect(await waiting).toEqual({ ok: false, error: '已取消连接跳板机' });
  // Gives a late status event time to arrive. Without the pause, the check below could pass too
  // early.
  await new Promise((turn) => setTimeout(turn, 50));
  expect(live.map(statusesOf)).toEqual([
    [0, 1],
    [0, 1],
  ]);
  await silent.close();
});

test('a locked key has a code of its own, but not that of a jump host, whose login is another one', async () => {
  const lock = { passphrase: 'secret', cipher: 'aes256-ctr', rounds: 1 };
  const key = { auType: 1, privateKey: ssh2().utils.generateKeyPairSync('ed25519', lock).private };
  for (const passphrase of ['', 'wrong']) {
    const login = { ...key, passphrase };
    expect(await Ssh.connection({ ...host, ...login })).toMatchObject({ ok: false, code: 'SSH_KEY_LOCKED' });
    const jump = { id: `jump${passphrase}`, host: server.host, port: server.port, user: 'me', ...login };
    requireHandle('dataSource').transaction((tx) => insertRow(tx, Terminal, jump));
    // `toEqual` would also fail on an extra `code`, so this shows that a jump host's locked key
    // gives none.
    expect(await Ssh.connection({ ...host, proxyType: 2, jumpId: jump.id })).toEqual({
      ok: false,
      error: expect.stringMatching(/^通过跳板机 \S+ 连接失败：私钥/),
    });
  }
});

test('a key that cannot be read and a jump host that lets nobody in or through fail the call, an address that leads nowhere fails the session', async () => {
  expect(await Ssh.connection({ ...host, auType: 1, privateKey: 'no key' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^连接失败：\S/),
  });
  // The wrong password fails at the jump host's login. The right one gets past it, and the way on
  // to the target fails.
  for (const pass of ['wrong', PASSWORD]) {
    const jump = { id: pass, host: server.host, port: server.port, user: 'me', pass };
    requireHandle('dataSource').transaction((tx) => insertRow(tx, Terminal, jump));
    expect(await Ssh.connection({ ...host, proxyType: 2, jumpId: pass })).toMatchObject({
      ok: false,
      error: expect.stringMatching(/^通过跳板机 \S+ 连接失败：\S/),
    });
  }
  // The call still answers with an id, and the failure follows as status 4 after 0. `Ssh.test`
  // below refuses the same address in its result.
  const result = await Ssh.connection({ ...host, host: '' });
  await until(() => expect(statusesOf(result.ok ? result.data : '')).toEqual([0, 4]));
  expect(await Ssh.test({ ...host, host: '' })).toEqual({ ok: false, error: '请输入服务器地址' });
  expect(await Ssh.test(host)).toEqual({ ok: true, data: '连接成功' });
  expect(await Ssh.test({ ...host, pass: 'wrong' })).toMatchObject({
    error: expect.stringMatching(/^连接失败：\S/),
  });
});
