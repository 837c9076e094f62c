/*
 * Runs terminal sessions and direct logins against an SSH server and checks when its host key is
 * asked about, accepted or refused. A test starts the scripted server with `serve` and only then
 * calls `connect`, which reads the server's address. The question then turns up in `openNotices`,
 * and `trust`, `dismiss` or `forgetKnown` answers it. What came of it is read from the session's
 * newest status, and `server.logins` shows whether a login was tried too early.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import {
  makeHostKey,
  PASSWORD,
  type Script,
  type ScriptedServer,
  startScriptedServer,
} from '../../../test/peers/scripted_ssh';
import { startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { common } from '../../common/common';
import { logIn } from '../ssh/connection';
import { createJumpStream } from '../ssh/jump';
import { baseOptions } from '../ssh/options';
import { TerminalSession } from '../ssh/terminal_session';
import { fingerprint, knownHosts } from './known_hosts';
import { dismiss, forgetKnown, openNotices, trust } from './notices';

let handles: Handles;
let server: ScriptedServer;
const sessions: TerminalSession[] = [];
beforeEach(() => {
  handles = openHandles();
});
// `splice(0)` empties the list while handing over its sessions, so the next test counts from
// "session 0" again.
afterEach(async () => {
  for (const session of sessions.splice(0)) session.disconnect();
  await server.close();
  handles.close();
});

/**
 * The script is spread last, so a test can replace the empty shell. The server goes into the
 * shared variable, where `connect` and `afterEach` find it.
 */
const serve = async (script: Script = {}) => {
  server = await startScriptedServer({ shell: () => {}, ...script });
};

/** Opens a session; `last` gives its newest status. */
function connect() {
  const session = new TerminalSession(`session ${sessions.length}`);
  sessions.push(session);
  const login = { username: 'me', password: PASSWORD };
  session.begin({ ...baseOptions(server.host, server.port), ...login });
  // A function, so that each poll by `until` reads the events anew. Before the first status `last`
  // gives undefined.
  const statuses = () =>
    handles.events('ssh').filter((event) => event.termId === session.id && event.type === 'status');
  return { session, last: () => statuses().at(-1) };
}

test('a server never met is asked about once, and gets no password before the answer', async () => {
  await serve();
  // Both ask about the same key at the same address. Their notices get the same id, and `ask` lets
  // them share one.
  const [first, second] = [connect(), connect()];
  await until(() => expect(openNotices()).toHaveLength(1));
  expect(server.logins).toEqual([]);
  const [notice] = openNotices();
  // The id is copied from the notice, so its form isn't tested. `toEqual` ignores the notice's
  // `road`, which is undefined here.
  expect(notice).toEqual({
    kind: 'unknown',
    id: notice?.id,
    host: server.host,
    port: server.port,
    offered: { type: 'ssh-ed25519', fingerprint: fingerprint(server.hostKey) },
  });
  trust(notice?.id ?? '');
  // The third session starts after the yes. It finds the key in the store and opens no new notice.
  for (const { last } of [first, second, connect()]) {
    await until(() => expect(last()).toMatchObject({ status: 1 }));
  }
  expect(openNotices()).toEqual([]);
});

test('without a yes nothing is sent: refused, withdrawn, or nobody there to ask', async () => {
  await serve();
  const refused = connect();
  await until(() => expect(openNotices()).toHaveLength(1));
  dismiss(openNotices()[0]?.id ?? '');
  await until(() => expect(refused.last()).toMatchObject({ status: 4, level: 'host-key' }));
  const { mainWindow } = common;
  // Without a window `ask` answers no at once, so `logIn` rejects instead of waiting. The window
  // has to be back before the next `connect`, which needs a notice.
  common.mainWindow = null;
  const login = { username: 'me', password: PASSWORD };
  await expect(logIn({ ...baseOptions(server.host, server.port), ...login })).rejects.toThrow('未获信任');
  common.mainWindow = mainWindow;
  const closed = connect();
  await until(() => expect(openNotices()).toHaveLength(1));
  closed.session.disconnect();
  // There is no waiting here: the notice has to be gone as soon as `disconnect` returns, because
  // its only connection has given up.
  expect(openNotices()).toEqual([]);
  expect(server.logins).toEqual([]);
});

test('a changed key is refused until the person forgets the old one, then asked about', async () => {
  await serve();
  const old = server.hostKey;
  knownHosts().add(server, old);
  await server.close();
  // The port stays the same, since it is part of the name under which the old key is stored. On
  // another port the server would count as new.
  await serve({ port: server.port, hostKey: makeHostKey() });

  const { last } = connect();
  await until(() => expect(last()).toMatchObject({ status: 4, level: 'host-key' }));
  expect(last()?.message).toContain(fingerprint(old));
  expect(last()?.message).toContain(fingerprint(server.hostKey));
  expect(server.logins).toEqual([]);
  const [notice] = openNotices();
  expect(notice).toMatchObject({ kind: 'changed', known: [{ fingerprint: fingerprint(old) }] });
  // A notice of kind "changed" has no `remember`, so a yes to it is impossible. The old key has to
  // be forgotten first.
  expect(() => trust(notice?.id ?? '')).toThrow();

  forgetKnown(notice?.id ?? '');
  connect();
  await until(() => expect(openNotices()).toMatchObject([{ kind: 'unknown' }]));
});

test('the news of a changed key leaves those waiting who were asked about it before', async () => {
  await serve();
  const first = connect();
  await until(() => expect(openNotices()).toHaveLength(1));
  // The first four bytes hold 11, the length of "ssh-ed25519", so `keyType` can read the type. The
  // rest only has to differ from the server's real key.
  knownHosts().add(server, Buffer.from('\0\0\0\x0bssh-ed25519 of another machine'));
  const refused = connect();
  await until(() => expect(refused.last()).toMatchObject({ status: 4, level: 'host-key' }));
  expect(openNotices()).toMatchObject([{ kind: 'unknown' }, { kind: 'changed' }]);
  trust(openNotices()[0]?.id ?? '');
  await until(() => expect(first.last()).toMatchObject({ status: 1 }));
  // After the yes the "changed" notice has moved to the first place. It is closed here because the
  // open notices belong to the module and would still be there in the next test.
  dismiss(openNotices()[0]?.id ?? '');
});

test('a server that hung up while the person was reading is connected to again', async () => {
  await serve();
  const { last } = connect();
  await until(() => expect(openNotices()).toHaveLength(1));
  // The connection that asked ends before the answer is given, so the session needs another one to
  // reach status 1.
  server.connections[0]?.end();
  trust(openNotices()[0]?.id ?? '');
  await until(() => expect(last()).toMatchObject({ status: 1 }));
});

test('no time limit runs while the person reads, on the way through a jump host either', async () => {
  await serve({ forwards: true });
  const login = { username: 'me', password: PASSWORD };
  const options = { ...baseOptions(server.host, server.port), ...login };
  // The clock is replaced before anything connects, so that time limits set from here on run on
  // it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const jump = createJumpStream(options, 'far', 22);
  const { last } = connect();
  await until(() => expect(openNotices()).toHaveLength(1));
  // A limit of up to a minute that still ran during the question would fire here and break the
  // connections.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  trust(openNotices()[0]?.id ?? '');
  await until(() => expect(last()).toMatchObject({ status: 1 }));
  // Waiting for the stream shows that the way through the jump host survived too. `afterEach` only
  // disconnects sessions, so it is destroyed here.
  (await jump).destroy();
});

test('a store that cannot be read trusts nobody', async () => {
  await serve();
  // A folder in place of the file: `statSync` finds it, but `readFileSync` throws. A missing file
  // would merely count as empty.
  mkdirSync(join(handles.userData, 'known_hosts'));
  expect(() => connect()).toThrow('无法读取已知主机密钥');
});

test('a server is asked for the key it is known by, though it would rather show another one', async () => {
  // This test logs in to a real server, but `afterEach` closes a scripted one, so that has to
  // exist as well.
  await serve();
  const real = await startSshServer({ hostKeys: ['ed25519', 'ecdsa'] });
  const [, ecdsa = ''] = real.hostKeys;
  // Only the second key is stored. If its type weren't asked for first, the server could show its
  // ed25519 key, and the login would fail as a changed key.
  knownHosts().add(real, Buffer.from(ecdsa.split(' ')[1] ?? '', 'base64'));
  const login = { username: real.user, privateKey: real.privateKey };
  (await logIn({ ...baseOptions(real.host, real.port), ...login })).close();
  await real.stop();
});
