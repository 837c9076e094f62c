/*
 * Runs TerminalSession against a server scripted in the same process, and judges by the events
 * that reach the page: status, data and debug. A test describes the server's behaviour to serve,
 * which registers the host key and returns login options, and then begins the session with them.
 * In the status events, 0 comes first, 1 means an open shell, 2 a lost connection, 3 a shell that
 * was left, 4 an error and 5 a silent line. Several tests put a relay in between, whose port needs
 * a host key entry of its own.
 */
import { generateKeyPairSync } from 'node:crypto';
import { type AddressInfo, connect, createServer } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import {
  PASSWORD,
  type Script,
  type ScriptedServer,
  startScriptedServer,
} from '../../../test/peers/scripted_ssh';
import { startSlowLine } from '../../../test/peers/slow_line';
import { until } from '../../../test/peers/until';
import type { SshEvent } from '../../types/ssh_event';
import { knownHosts } from '../trust/known_hosts';
import { baseOptions, type SshConnectOptions } from './options';
import { TerminalSession } from './terminal_session';

let handles: Handles;
let server: ScriptedServer;
let session: TerminalSession;
beforeEach(() => {
  handles = openHandles();
  session = new TerminalSession('1');
});
afterEach(async () => {
  session.disconnect();
  await server?.close();
  handles.close();
});

/** Starts a server whose key the client knows, and gives the options of a login to it. */
async function serve(script: Script): Promise<SshConnectOptions> {
  server = await startScriptedServer(script);
  // The port and key are known only once the server runs. The entry holds for this address alone.
  knownHosts().add(server, server.hostKey);
  return { ...baseOptions(server.host, server.port), username: 'me', password: PASSWORD };
}

/**
 * Events of all terminals are mixed here, so a test with two sessions sees the statuses of both in
 * one list.
 */
const eventsOf = (type: SshEvent['type']) => handles.events('ssh').filter((event) => event.type === type);
const statuses = () => eventsOf('status').map((event) => event.type === 'status' && event.status);
const output = () => eventsOf('data').map(({ message }) => message);

test('a character whose bytes arrive in two blocks is sent whole, and half of one sends nothing', async () => {
  // 界 is E7 95 8C in UTF-8: the first block carries E7, the second 95 8C and the exclamation mark.
  // The decoder gives an empty string for E7 alone, and nothing is sent for that.
  const [first, rest] = [Buffer.from('界').subarray(0, 1), Buffer.from('界').subarray(1)];
  const options = await serve({
    shell(channel) {
      channel.write(first);
      // The pause is far longer than the 4 ms for which output is gathered, so half a character
      // that was sent on would show up as an event of its own.
      setTimeout(() => channel.write(Buffer.concat([rest, Buffer.from('!')])), 30);
    },
  });
  session.begin(options);
  await until(() => expect(output()).toEqual(['界!']));
});

test('whoever types over encryption that can be broken is told what is weak', async () => {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 1024 });
  const options = await serve({
    hostKey: privateKey.export({ type: 'pkcs1', format: 'pem' }).toString(),
    algorithms: { kex: ['diffie-hellman-group1-sha1'], cipher: ['3des-cbc'] },
    // The shell stays open and prints nothing, which leaves the warning as the only data event.
    shell: () => {},
  });
  session.begin(options);
  const weak = '（1024 位主机密钥, diffie-hellman-group1, 3DES）';

  await until(() => expect(output()).toEqual([expect.stringContaining(weak)]));
});

const leaveShell: Script['shell'] = (channel) => {
  // The exit code has to go out before the channel closes. The session decides between status 3
  // and 2 in the close event, by whether a code has come.
  channel.exit(0);
  channel.end();
};

test.each<[string, Script, Partial<SshConnectOptions>, object]>([
  ['shell left', { shell: leaveShell }, {}, { status: 3 }],
  ['shell killed', { shell: (channel) => channel.end() }, {}, { status: 2 }],
  ['connection closed', { shell: (_, connection) => connection.end() }, {}, { status: 2 }],
  ['shell refused', {}, {}, { status: 4, message: expect.stringContaining('不为此登录提供终端') }],
  ['wrong password', {}, { password: 'no' }, { status: 4, level: 'client-authentication' }],
  [
    'second factor',
    { questions: ['Password: ', 'Verification code: '] },
    {},
    { status: 4, level: 'second-factor', message: expect.stringContaining('Verification code:') },
  ],
  [
    'no common algorithm',
    { algorithms: { cipher: ['aes128-ctr'], hmac: ['hmac-md5'] } },
    {},
    { status: 4, level: 'handshake', message: expect.stringContaining('没有共同支持的加密方式') },
  ],
  [
    'a server that hangs up before the login',
    { connected: (connection) => connection.end() },
    {},
    { status: 4, message: '服务器在登录前关闭了连接\r\n' },
  ],
  [
    'a server that stays silent',
    { answersLogins: false },
    { loginLimitMs: 100 },
    { status: 4, level: 'client-timeout' },
  ],
])('%s: one last status, and the session has ended', async (_, script, changes, last) => {
  session.begin({ ...(await serve(script)), ...changes });
  await until(() => expect(session.ended.aborted).toBe(true));
  // Leaves time for a second final status, which would otherwise come after the check and go
  // unnoticed.
  await new Promise((turn) => setTimeout(turn, 50));
  const finals = eventsOf('status').filter((event) => event.type === 'status' && event.status > 1);
  expect(finals).toEqual([expect.objectContaining(last)]);
  // Otherwise the page would tell of a lost connection before it tells the reason.
  expect(JSON.stringify(eventsOf('debug'))).not.toContain('Sending DISCONNECT');
});

test('a web page in place of a server is called so', async () => {
  const portal = createServer((socket) => {
    socket.once('data', () => socket.end('HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\nSign in'));
  });
  await new Promise<void>((listening) => portal.listen(0, '127.0.0.1', listening));
  const { port } = portal.address() as AddressInfo;
  // No host key is registered for this port, as the exchange fails before any key is presented.
  session.begin({ ...baseOptions('127.0.0.1', port), username: 'me', password: PASSWORD });
  const told = expect.objectContaining({ message: '应答的不是 SSH 服务器\r\n' });
  await until(() => expect(eventsOf('status')).toContainEqual(told));
  portal.close();
});

test('a server that says something ahead of its own name is one all the same', async () => {
  const options = await serve({});
  const greeter = createServer((socket) => {
    socket.write('Authorized use only\r\n');
    socket.once('data', (first) => {
      const inner = connect(server.port, server.host);
      // The listener has already taken the client's first block, so it is passed on by hand. The
      // pipes carry only what follows.
      inner.write(first);
      // Either socket may close before the other has sent everything.
      for (const one of [socket, inner]) one.on('error', () => {});
      socket.pipe(inner).pipe(socket);
    });
  });
  await new Promise<void>((listening) => greeter.listen(0, '127.0.0.1', listening));
  const { port } = greeter.address() as AddressInfo;
  knownHosts().add({ host: '127.0.0.1', port }, server.hostKey);
  // The wrong password gives a clear end: a refused login proves that the handshake got through
  // despite the greeting.
  session.begin({ ...options, port, password: 'no' });
  const told = expect.objectContaining({ level: 'client-authentication' });
  await until(() => expect(eventsOf('status')).toContainEqual(told));
  greeter.close();
});

test('a session given up during its handshake sends nothing more and leaves no shell behind', async () => {
  const closed = vi.fn();
  const options = await serve({
    shell: (channel) => {
      // The answer to the request for a shell is on its way.
      session.disconnect();
      // A channel that nobody reads doesn't reach its end, and its close event would not come.
      channel.resume().on('close', closed);
    },
  });
  session.begin(options);
  await until(() => expect(closed).toHaveBeenCalled());
  const early = new TerminalSession('2');
  early.begin(options);
  early.disconnect();
  await new Promise((turn) => setTimeout(turn, 100));
  // One 0 for each of the two sessions: neither reports an open shell or an error after it was
  // given up.
  expect(statuses()).toEqual([0, 0]);
});

test('the steps of the handshake are told until the shell stands', async () => {
  const options = await serve({ password: 'other', shell: () => {} });
  session.begin(options);
  await until(() => expect(statuses()).toContain(4));
  expect(eventsOf('debug').map(({ message }) => message)).toContainEqual(
    expect.stringContaining('密码验证失败\r\n'),
  );

  const second = new TerminalSession('2');
  second.begin({ ...options, password: 'other' });
  await until(() => expect(statuses()).toContain(1));
  // The trace stops after the line that confirms the shell, so this line stays the last one
  // however much traffic follows.
  expect(eventsOf('debug').at(-1)?.message).toContain('CHANNEL_SUCCESS (r:0)');
  second.disconnect();
});

test('output rests while the page has a mebibyte to show, and arrives whole though the server has gone', async () => {
  const text = 'x'.repeat(3 * 1024 * 1024);
  const options = await serve({
    shell(channel, connection) {
      channel.write(text, () => connection.end());
    },
  });
  session.begin(options);
  const arrived = () => output().reduce((sum, message) => sum + message.length, 0);
  let shown = 0;
  await until(() => expect(arrived()).toBeGreaterThan(1024 * 1024));
  await new Promise((turn) => setTimeout(turn, 100));
  // Reading pauses once more than 1 MiB is unacknowledged. The block that crosses the limit is
  // still handed on, hence the margin of a fifth.
  expect(arrived()).toBeLessThan(1.2 * 1024 * 1024);
  await until(() => {
    // Only the growth since the last round is acknowledged, because the session subtracts each
    // figure from what is outstanding. Once that falls below 256 KiB, reading resumes.
    session.acknowledgeOutput(arrived() - shown);
    shown = arrived();
    expect(statuses()).toContain(2);
  });
  // Exact at this point, since the session hands on all remaining output before it tells status 2.
  expect(arrived()).toBe(text.length);
});

test('a line that carries nothing is told and takes no keys, and the session goes on when it is back', async () => {
  const typed: string[] = [];
  const options = await serve({
    shell(channel) {
      channel.write('ready');
      channel.on('data', (text: Buffer) => typed.push(String(text)));
    },
  });
  const line = await startSlowLine(server.port, 1024 * 1024);
  session.begin({ ...options, port: line.port, keepaliveIntervalMs: 100, keepaliveCountMax: 3 });
  // Still in time after begin, as the server's key can't arrive within the same turn.
  knownHosts().add({ host: options.host, port: line.port }, server.hostKey);
  await until(() => expect(output()).toEqual(['ready']));
  // Answered heartbeats send the page no event.
  await new Promise((turn) => setTimeout(turn, 500));
  expect(statuses()).toEqual([0, 1]);
  line.rest(true);
  await until(() => expect(statuses()).toEqual([0, 1, 5]));
  session.write('lost');
  line.rest(false);
  await until(() => expect(statuses()).toEqual([0, 1, 5, 1]));
  session.write('kept');
  // Had the first text merely been held back, it would arrive now, ahead of this one.
  await until(() => expect(typed).toEqual(['kept']));
  line.close();
});

test('unanswered keys are followed by a heartbeat, whatever the setting, and other terminals hear of a dead line', async () => {
  const options = await serve({ shell: (channel) => channel.resume().write('ready') });
  const line = await startSlowLine(server.port, 1024 * 1024);
  knownHosts().add({ host: options.host, port: line.port }, server.hostKey);
  const idle = new TerminalSession('2');
  // An interval of 0 turns the regular heartbeats off, so only the key written below can start
  // one.
  for (const one of [session, idle]) one.begin({ ...options, port: line.port, keepaliveIntervalMs: 0 });
  await until(() => expect(output()).toEqual(['ready', 'ready']));
  line.rest(true);
  session.write('x');
  // Only one session has written anything. When it finds its line silent, it has the lines of the
  // other terminals checked as well, which brings the second 5.
  await until(() => expect(statuses()).toEqual([0, 0, 1, 1, 5, 5]));
  idle.disconnect();
  line.close();
});

test('a server that takes its time between the login and the shell is waited for', async () => {
  const options = await serve({
    session() {
      // The callback may use line although it is declared further down, because it runs only after
      // the login.
      line.rest(true);
      setTimeout(() => line.rest(false), 10_000);
    },
    shell: (channel) => channel.write('ready'),
  });
  const line = await startSlowLine(server.port, 1024 * 1024);
  knownHosts().add({ host: options.host, port: line.port }, server.hostKey);
  session.begin({ ...options, port: line.port });
  await until(() => expect(output()).toEqual(['ready']));
  // Until the shell stands, the line is watched with a patience of its own. Silence reported in
  // that time would end the session with status 4, as there is no shell to keep.
  expect(statuses()).toEqual([0, 1]);
  line.close();
});
