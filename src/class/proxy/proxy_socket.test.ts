import { createServer, type Server, type Socket } from 'node:net';
import tls from 'node:tls';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { freePort } from '../../../test/peers/free_port';
import {
  startHttpProxy,
  startHttpsProxy,
  startSocksProxy,
  type TestProxy,
} from '../../../test/peers/proxies';
import { toProxyRules } from './proxy_rules';
import { createProxySocket, type ProxyServer } from './proxy_socket';

const login = { username: 'me', password: 'p@ss' };
const names = { 'behind.proxy': '127.0.0.1' };

let target: Server;
let port: number;
let proxy: TestProxy | undefined;
/** The server sends first, as an SSH server does, and then returns what it gets. */
beforeEach(async () => {
  target = createServer((socket) => {
    socket.write('hello ');
    socket.pipe(socket);
  });
  await new Promise<void>((listening) => target.listen(0, '127.0.0.1', listening));
  const address = target.address();
  port = typeof address === 'object' && address ? address.port : 0;
});
afterEach(async () => {
  vi.restoreAllMocks();
  await proxy?.close();
  target.close();
});

const server = (type: ProxyServer['type'], changes = {}): ProxyServer => {
  if (!proxy) throw new Error('no proxy');
  return { type, host: proxy.host, port: proxy.port, ...login, ...changes };
};

async function exchange(socket: Socket): Promise<string> {
  // Waits before it listens, as the owner of a stream may do.
  await new Promise((turn) => setTimeout(turn, 30));
  socket.write('world');
  let text = '';
  for await (const block of socket) {
    text += block;
    if (text.length >= 11) break;
  }
  return text;
}

test('a SOCKS5 proxy resolves the name, and the first bytes of the target are there', async () => {
  proxy = await startSocksProxy({ login, names });
  expect(await exchange(await createProxySocket(server('socks5'), 'behind.proxy', port))).toBe('hello world');
  expect(proxy.targets).toEqual([`behind.proxy:${port}`]);
});

test('what a SOCKS5 proxy refuses is told in words for the person, and names no password', async () => {
  proxy = await startSocksProxy({ login });
  const refused = createProxySocket(server('socks5', { password: 'secret' }), '127.0.0.1', port);
  const error = await refused.catch((reason: unknown) => reason);
  expect(error).toMatchObject({ message: expect.stringContaining('代理拒绝登录') });
  expect(JSON.stringify(error, Object.getOwnPropertyNames(error))).not.toContain('secret');
  target.close();
  await expect(createProxySocket(server('socks5'), '127.0.0.1', port)).rejects.toThrow(
    `代理无法连接 127.0.0.1:${port}`,
  );
  const greeting = createServer((socket) => socket.end('SSH-2.0-nothing\r\n')).listen(port, '127.0.0.1');
  const other = createProxySocket(server('socks5', { port }), '127.0.0.1', port);
  await expect(other).rejects.toThrow('代理的回应无效');
  greeting.close();
  const nobody = createProxySocket(server('socks5', { port: await freePort() }), '127.0.0.1', port);
  await expect(nobody).rejects.toThrow('连接代理失败：');
});

test('HTTP and HTTPS proxies carry the stream behind their login', async () => {
  proxy = await startHttpProxy({
    login,
    names,
    answer: 'HTTP/1.1 200 CONNECTION ESTABLISHED\r\nVia: x\r\n\r\n',
  });
  expect(await exchange(await createProxySocket(server('http'), 'behind.proxy', port))).toBe('hello world');
  await proxy.close();

  const secure = await startHttpsProxy({ login, names });
  proxy = secure;
  await expect(createProxySocket(server('https'), 'behind.proxy', port)).rejects.toThrow(
    '连接代理失败：服务器的证书不受信任',
  );
  const connect = tls.connect;
  vi.spyOn(tls, 'connect').mockImplementation(((options: tls.ConnectionOptions, ready: () => void) =>
    connect({ ...options, ca: secure.certificate }, ready)) as typeof connect);
  expect(await exchange(await createProxySocket(server('https'), 'behind.proxy', port))).toBe('hello world');
  const byAddress = createProxySocket(server('https', { host: '127.0.0.1' }), 'behind.proxy', port);
  await expect(byAddress).rejects.toThrow('证书不受信任');
});

test.each([
  ['HTTP/1.1 200 OK\r\n\r\n', 'HTTP proxy CONNECT failed: HTTP/1.1 200 OK'],
  ['SSH-2.0-nothing', 'HTTP proxy CONNECT failed: SSH-2.0-nothing'],
])('an answer of %j is refused', async (answer, message) => {
  proxy = await startHttpProxy({ answer });
  // The answer may have no end of its own, so the server closes the connection.
  target.on('connection', (socket) => socket.end());
  const refused = createProxySocket(server('http', { username: '' }), '127.0.0.1', port);
  await expect(refused).rejects.toThrow(message);
});

test('an address with a line break adds nothing to the request', async () => {
  proxy = await startHttpProxy();
  await expect(createProxySocket(server('http'), 'a\r\nX: y', port)).rejects.toThrow('Invalid target');
});

test('rules text', () => {
  const socks: ProxyServer = { type: 'socks5', host: 'proxy', port: 1080, ...login };
  expect(toProxyRules(socks)).toBe('socks5://me:p%40ss@proxy:1080');
  expect(toProxyRules({ ...socks, password: '' })).toBe('socks5://proxy:1080');
  expect(() => toProxyRules({ ...socks, type: 'ftp' as 'http' })).toThrow('Unsupported proxy type');
});
