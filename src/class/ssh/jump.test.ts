/*
 * Opens ways through a jump host to a target server on this machine and checks how they begin,
 * fail and end. Each test starts its own servers, builds login options for them and calls
 * `createJumpStream`; some then log in at the target over the resulting stream. The later tests
 * let the jump host ask for its password and answer through the notices, to see which ways share
 * one login. Outcomes are read from the system's socket table, the jump host's log or a counter in
 * the target, so the servers' side is checked too.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import { startSlowLine } from '../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { knownHosts } from '../trust/known_hosts';
import { answerQuestions, openNotices } from '../trust/notices';
import { logIn } from './connection';
import { createJumpStream } from './jump';
import { baseOptions, type SshConnectOptions } from './options';

const ESTABLISHED = '01';

/**
 * Opened anew for each test, so `accessTo` works only inside a test: it reads the user data folder
 * from here.
 */
let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

/**
 * Trust is set up before the options are used; an unknown host key would otherwise lead to a
 * question or a refusal instead of a login.
 */
function accessTo(server: SshServer): SshConnectOptions {
  server.trustIn(handles.userData);
  const { host, port, user: username, privateKey } = server;
  return { ...baseOptions(host, port), username, privateKey };
}

/** Counts the server's open connections in the system's own table. */
function connectionsOn({ port }: SshServer): number {
  // The table writes ports as four upper-case hex digits after a colon: 22 becomes ":0016" and
  // 8080 becomes ":1F90".
  const address = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const sockets = readFileSync('/proc/net/tcp', 'utf8')
    .split('\n')
    .map((line) => line.trim().split(/\s+/));
  // Only the local address is compared. Both ends of a connection within this machine are in the
  // table, and the client's end has this port as its remote one, so each connection counts once.
  // The last, empty line has no second field, hence the `?.`.
  return sockets.filter(([, local, , state]) => local?.endsWith(address) && state === ESTABLISHED).length;
}

test('the end of a connection through a jump host leaves none open on either host, and waits for neither', async () => {
  const [jump, target] = await Promise.all([startSshServer(), startSshServer()]);
  const [jumpAccess, targetAccess] = [accessTo(jump), accessTo(target)];
  const connect = async () => {
    const transport = await createJumpStream(jumpAccess, target.host, target.port);
    const connection = await logIn({ ...targetAccess, transport });
    // One connection from here to the jump host, and one from the jump host to the target.
    await until(() => expect([jump, target].map(connectionsOn)).toEqual([1, 1]));
    return { transport, connection };
  };
  for (const end of ['close', 'destroy'] as const) {
    (await connect()).connection[end]();
    await until(() => expect([jump, target].map(connectionsOn)).toEqual([0, 0]));
  }

  const { transport, connection } = await connect();
  // Listens before the connection is destroyed, so the event can't be missed. The frozen jump host
  // can't help to close anything, so the stream has to close from this side alone.
  const closed = new Promise((done) => transport.once('close', done));
  jump.freeze();
  connection.destroy();
  await closed;
  await Promise.all([jump.stop(), target.stop()]);
});

test('why a jump host opens no way is told in plain words', async () => {
  const [open, closed] = await Promise.all([
    startSshServer(),
    startSshServer({ config: ['AllowTcpForwarding no'] }),
  ]);
  // Nothing is expected to listen on port 1, so the jump host itself is refused there, and its
  // reason has to appear in the message.
  await expect(createJumpStream(accessTo(open), '127.0.0.1', 1)).rejects.toThrow(
    '跳板机无法连接 127.0.0.1:1（Connection refused）',
  );
  await expect(createJumpStream(accessTo(closed), '127.0.0.1', 1)).rejects.toThrow('AllowTcpForwarding');
  await Promise.all([open.stop(), closed.stop()]);
});

test('a jump host that never answers is given up after ten seconds, or at once when nobody waits any more', async () => {
  // Accepts connections and never sends a byte. Port 0 lets the system choose a free one.
  const silent = createServer();
  await new Promise<void>((listening) => silent.listen(0, '127.0.0.1', listening));
  const address = silent.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  const options = { ...baseOptions('127.0.0.1', port), username: 'me' };

  // Only these are faked: `setImmediate` and the socket's own work go on for real, while timers
  // and clock readings advance together.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  // The expectation is attached before the time moves on, so the rejection finds a handler when it
  // comes.
  const late = expect(createJumpStream(options, 'far', 22)).rejects.toThrow('连接跳板机超时');
  await vi.advanceTimersByTimeAsync(10_000);
  await late;
  vi.useRealTimers();

  const cancel = new AbortController();
  const stream = createJumpStream(options, 'far', 22, cancel.signal);
  const cancelled = expect(stream).rejects.toThrow('已取消连接跳板机');
  cancel.abort();
  await cancelled;
  silent.close();
});

test('a jump host that takes its time, over the login or right behind it, is waited for', async () => {
  const [jump, target] = await Promise.all([startSshServer(), startSshServer()]);
  const options = accessTo(jump);
  const open = async (slowStep: string) => {
    const line = await startSlowLine(jump.port, 10_000_000);
    const trace = (step: string) => {
      if (!step.includes(slowStep)) return;
      // The line stops as soon as the trace reports the chosen step and rests for eleven seconds,
      // longer than the ten after which a silent jump host is given up.
      line.rest(true);
      setTimeout(() => line.rest(false), 11_000);
    };
    const slow = { ...options, port: line.port, trace };
    // The options now lead to the line's port, so the key has to be known for that port too.
    knownHosts().add(slow, jump.hostKey);
    (await createJumpStream(slow, target.host, target.port)).destroy();
    line.close();
  };
  await Promise.all(['Sending USERAUTH_REQUEST (publickey)', 'Received USERAUTH_SUCCESS'].map(open));
  // Splitting at n matches gives n + 1 pieces. Two logins for two ways mean that neither way had
  // to log in again.
  expect(jump.log().split('Accepted publickey').length - 1).toBe(2);
  await Promise.all([jump.stop(), target.stop()]);
});

test.runIf(canHaveOwnUser)(
  'whoever has answered a jump host’s questions goes on through that login, until its line is dead',
  async () => {
    const [jump, target] = await Promise.all([
      startSshServer({ passwordBy: 'keyboard-interactive' }),
      startSshServer(),
    ]);
    // Without a private key the login comes down to the server's question, which needs a person.
    const options: SshConnectOptions = { ...accessTo(jump), privateKey: undefined, asksFor: 'terminal' };
    const line = await startSlowLine(jump.port, 10_000_000);
    options.port = line.port;
    knownHosts().add(options, jump.hostKey);
    const open = (changes = {}) => createJumpStream({ ...options, ...changes }, target.host, target.port);
    const answer = async () => {
      await until(() => expect(openNotices()).toHaveLength(1));
      answerQuestions(openNotices()[0]?.id ?? '', [jump.password ?? '']);
    };
    const logins = () => jump.log().split('Accepted').length - 1;

    // Three ways at once, but one question. The last has no `asksFor` and could not have a
    // question answered itself, so it depends on the login of another.
    const atOnce = [open({ goesFirst: true }), open({ asksFor: 'files' }), open({ asksFor: undefined })];
    await answer();
    const [first, ...others] = await Promise.all(atOnce);
    // The way that logged in goes first, yet the login stays usable: `later` opens through it, and
    // the count remains one.
    first?.destroy();
    const later = await open();
    expect(logins()).toBe(1);
    for (const way of others) way.destroy();
    await until(() => expect(connectionsOn(target)).toBe(1));

    line.fallSilent();
    // With the old line dead, this way has to ask again, which makes the second login.
    const again = open();
    await answer();
    (await again).destroy();
    later.destroy();
    expect(logins()).toBe(2);
    line.close();
    await Promise.all([jump.stop(), target.stop()]);
  },
);

test.runIf(canHaveOwnUser)(
  'a target that is gone ends no way to another one through the same login',
  async () => {
    const [jump, target] = await Promise.all([
      startSshServer({ passwordBy: 'keyboard-interactive' }),
      startSshServer(),
    ]);
    const options: SshConnectOptions = { ...accessTo(jump), privateKey: undefined, asksFor: 'terminal' };
    const gone = expect(createJumpStream({ ...options, goesFirst: true }, '127.0.0.1', 1)).rejects.toThrow(
      'refused',
    );
    // Started before the question is answered, so both ways depend on the same login when the
    // first one's target refuses.
    const there = createJumpStream(options, target.host, target.port);
    await until(() => expect(openNotices()).toHaveLength(1));
    answerQuestions(openNotices()[0]?.id ?? '', [jump.password ?? '']);
    await gone;
    const connection = await logIn({ ...accessTo(target), transport: await there });
    connection.destroy();
    // Once its last way is gone, the shared login is closed as well.
    await until(() => expect(connectionsOn(jump)).toBe(0));
    await Promise.all([jump.stop(), target.stop()]);
  },
);

test.runIf(canHaveOwnUser)(
  'a terminal outlasts a silent line also over a login that was opened for files',
  async () => {
    const [jump, target] = await Promise.all([
      startSshServer({ passwordBy: 'keyboard-interactive' }),
      startSshServer(),
    ]);
    const line = await startSlowLine(jump.port, 10_000_000);
    const options: SshConnectOptions = { ...accessTo(jump), privateKey: undefined, port: line.port };
    knownHosts().add(options, jump.hostKey);
    const open = (changes: Partial<SshConnectOptions>) =>
      createJumpStream({ ...options, ...changes }, target.host, target.port);
    // These settings would give up a line after a few tenths of a second of silence; the rest
    // below lasts a whole second.
    const files = open({ asksFor: 'files', keepaliveIntervalMs: 100, keepaliveCountMax: 3 });
    await until(() => expect(openNotices()).toHaveLength(1));
    answerQuestions(openNotices()[0]?.id ?? '', [jump.password ?? '']);
    await files;
    const transport = await open({ asksFor: 'terminal', keepaliveCountMax: Number.POSITIVE_INFINITY });
    line.rest(true);
    await wait(1000);
    line.rest(false);
    // A full login at the target shows that the stream still carries data both ways after the
    // rest.
    const connection = await logIn({ ...accessTo(target), transport });
    connection.destroy();
    (await files).destroy();
    line.close();
    await Promise.all([jump.stop(), target.stop()]);
  },
);

test.runIf(canHaveOwnUser)(
  'whoever gives up while another one logs in at the jump host goes nowhere',
  async () => {
    const jump = await startSshServer({ passwordBy: 'keyboard-interactive' });
    let reached = 0;
    const target = createServer((socket) => {
      reached += 1;
      socket.end('hello');
    });
    await new Promise<void>((listening) => target.listen(0, '127.0.0.1', listening));
    const { port } = target.address() as AddressInfo;
    const options: SshConnectOptions = { ...accessTo(jump), privateKey: undefined, asksFor: 'terminal' };
    const open = (changes = {}, signal?: AbortSignal) =>
      createJumpStream({ ...options, ...changes }, '127.0.0.1', port, signal);

    const first = open();
    await until(() => expect(openNotices()).toHaveLength(1));
    const cancel = new AbortController();
    // Cancels once this way reports that it waits for the first one's login. `setImmediate` lets
    // the callback return before the signal fires.
    await expect(open({ waiting: () => setImmediate(() => cancel.abort()) }, cancel.signal)).rejects.toThrow(
      '已取消',
    );
    answerQuestions(openNotices()[0]?.id ?? '', [jump.password ?? '']);
    const ways = [await first, await open()];
    // A stream emits "end" only when its data is consumed, so `resume` reads the greeting and
    // drops it.
    await Promise.all(ways.map((way) => once(way.resume(), 'end')));
    // The first way and the last one arrived; the cancelled one would have made it three.
    expect(reached).toBe(2);
    for (const way of ways) way.destroy();
    target.close();
    await jump.stop();
  },
);
