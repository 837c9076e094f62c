/*
 * Tries proxies of each protocol against a local HTTPS page, from the login to the page's status.
 * The servers and the patched `tls.connect` are shared by all tests, and `answer` sets the status
 * that the page gives next. The last test uses a server of its own that accepts connections but
 * never writes.
 */
import { createServer, type Server } from 'node:https';
import { type AddressInfo, createServer as createTcpServer } from 'node:net';
import tls from 'node:tls';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  makeCertificate,
  startHttpProxy,
  startHttpsProxy,
  startSocksProxy,
  type TestProxy,
} from '../../../test/peers/proxies';
import { buildSettings } from '../../common/build_settings';
import { ProxyProtocol, type ProxyRecord } from '../../types/saved_proxy';
import { tryProxy } from './try_proxy';

/**
 * Basic login joins name and password with a colon and is split at the first one, so a colon in
 * the password must survive.
 */
const login = { username: 'user@home', password: 'p:ss/word' };
/** Only the proxies can resolve this name. */
const names = { localhost: '127.0.0.1' };

let page: Server;
let answer = 200;
const proxies: TestProxy[] = [];

beforeAll(async () => {
  const { key, certificate } = makeCertificate();
  page = createServer({ key, cert: certificate }, (_, response) => response.writeHead(answer).end());
  await new Promise<void>((listening) => page.listen(0, '127.0.0.1', listening));
  buildSettings.proxyTestPage = `https://localhost:${(page.address() as AddressInfo).port}/`;

  const secure = await startHttpsProxy({ login, names });
  // The order matters: `through` uses the protocol's number as the index into this list.
  proxies.push(await startHttpProxy({ login, names }), secure, await startSocksProxy({ login, names }));
  // Kept before the spy is set, or the mock would call itself. The added certificates let both TLS
  // layers succeed, the one to the HTTPS proxy and the one to the page.
  const connect = tls.connect;
  vi.spyOn(tls, 'connect').mockImplementation(((options: tls.ConnectionOptions, ready: () => void) =>
    connect({ ...options, ca: [certificate, secure.certificate] }, ready)) as typeof connect);
});
afterAll(async () => {
  vi.restoreAllMocks();
  page.close();
  await Promise.all(proxies.map((proxy) => proxy.close()));
});

const through = (protocol: number, more: Partial<ProxyRecord> = {}): ProxyRecord => {
  const { host, port } = proxies[protocol] ?? { host: 'nowhere', port: 1 };
  const saved = { id: '1', createdTime: '', updatedTime: '', name: 'proxy' };
  return { ...saved, host, port, protocol, user: login.username, pass: login.password, ...more };
};

test('a proxy of each kind works with its login, and a wrong one is told without the password', async () => {
  for (const protocol of Object.values(ProxyProtocol)) {
    await tryProxy(through(protocol));
    expect(proxies[protocol]?.targets).toEqual([new URL(buildSettings.proxyTestPage).host]);
    // String turns the rejection into text. If the wrong password were accepted, this would be
    // undefined and the match below would fail.
    const refused = await tryProxy(through(protocol, { pass: 'wrong' })).catch(String);
    expect(refused).toMatch(/^Error: 操作失败：./);
    expect(refused).not.toContain('wrong');
  }
});

test('what the page answers counts', async () => {
  // Any 2xx status leaves `fetchStatus` normally and is refused afterwards, so its message has no
  // prefix. 404 is rejected inside, and gets wrapped in the general failure message.
  answer = 204;
  await expect(tryProxy(through(ProxyProtocol.http))).rejects.toThrow('代理返回状态 204');
  answer = 404;
  await expect(tryProxy(through(ProxyProtocol.http))).rejects.toThrow('操作失败：代理返回状态 404');
  await expect(tryProxy(through(5))).rejects.toThrow('代理协议错误');
});

test('a proxy that never answers is given up', async () => {
  const silent = createTcpServer((client) => client.resume());
  await new Promise<void>((listening) => silent.listen(0, '127.0.0.1', listening));
  const { port } = silent.address() as AddressInfo;
  // Each trial waits out the limit of 3000 ms, so they run side by side.
  const trials = Object.values(ProxyProtocol).map((protocol) =>
    expect(tryProxy(through(protocol, { host: '127.0.0.1', port }))).rejects.toThrow(
      '操作失败：代理没有响应',
    ),
  );
  await Promise.all(trials);
  // The server closes only when none of its connections is left.
  await new Promise((closed) => silent.close(closed));
});
