import { afterAll, beforeAll, expect, test } from 'vitest';
import { freePort } from '../../../test/peers/free_port';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { startSocksProxy } from '../../../test/peers/proxies';
import { requireHandle } from '../../common/common';
import { SavedProxy } from '../../entity/proxy';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import type { HostAccess } from '../../types/saved_host';
import { insertRow } from '../database/rows';
import { buildSshConnectConfig, PERSON, placeOfHost, prepareConnection } from './prepare';

const HOST: HostAccess = {
  host: 'far',
  port: 22,
  auType: 0,
  user: 'me',
  pass: 'word',
  privateKey: 'key',
  passphrase: 'phrase',
  credentialId: '',
  proxyType: 0,
  proxyId: '',
  jumpId: '',
};

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
  requireHandle('dataSource').transaction((tx) => {
    insertRow(tx, TerminalCredential, {
      id: 'both',
      auType: 1,
      user: 'root',
      pass: 'p',
      privateKey: 'k',
    });
    insertRow(tx, SavedProxy, { id: 'http', host: 'proxy', port: 80, protocol: 0 });
    insertRow(tx, Terminal, { id: 'windows', host: 'pc', port: 3389, osType: 1 });
    insertRow(tx, SavedProxy, { id: 'tunnel', host: 'proxy', port: 1080, protocol: 2 });
    insertRow(tx, Terminal, { id: 'nameless', host: 'jump', port: 22 });
    insertRow(tx, Terminal, { id: 'jump', host: 'jump', port: 22, user: 'me' });
  });
});
afterAll(() => handles.close());

test.each<[Partial<HostAccess>, string, string?]>([
  [{ host: '' }, '请输入服务器地址'],
  [{ port: 0 }, '请输入服务器端口'],
  [{ auType: 3 }, '认证方式错误'],
  [{ auType: 1, user: '' }, '请输入用户名'],
  [{ auType: 2 }, '请选择登录凭证'],
  [{ auType: 2, credentialId: '9' }, '此服务器的登录凭证已不存在', '数据不存在'],
  [{ proxyType: 3 }, '代理方式错误'],
  [{ proxyType: 1 }, '请选择代理'],
  [{ proxyType: 1, proxyId: '9' }, '此代理已不存在'],
  [{ proxyType: 1, proxyId: 'http' }, 'SSH 只支持 SOCKS5 代理'],
  [{ proxyType: 2 }, '请选择跳板机'],
  [{ proxyType: 2, jumpId: '9' }, '跳板机已被删除'],
  [{ proxyType: 2, jumpId: 'windows' }, '跳板机必须是 SSH 服务器'],
  [{ proxyType: 2, jumpId: 'nameless' }, '请输入用户名'],
])('%o: %s', async (fields, forAgent, forPerson = forAgent) => {
  const host = { ...HOST, ...fields };
  await expect(buildSshConnectConfig(host)).rejects.toThrow(forAgent);
  const person = prepareConnection(host, { ...PERSON, checksAddress: true });
  await expect(person).rejects.toThrow(forPerson);
});

test('each kind of login offers its own secrets', async () => {
  const agent = (fields: Partial<HostAccess>) => buildSshConnectConfig({ ...HOST, ...fields });
  const byPassword = await agent({});
  expect(byPassword).toMatchObject({ username: 'me', password: 'word' });
  expect(byPassword.privateKey).toBeUndefined();
  expect(await agent({ auType: 1 })).toMatchObject({
    password: 'word',
    privateKey: 'key',
    passphrase: 'phrase',
  });

  const stored = { auType: 2, credentialId: 'both' };
  expect(await agent(stored)).toMatchObject({ username: 'root', password: '', privateKey: 'k' });
  const person = await prepareConnection({ ...HOST, ...stored }, PERSON);
  expect(person).toMatchObject({ username: 'root', password: 'p', privateKey: 'k' });
});

test('a host behind another proxy, or with the user of another shared login, is another machine', () => {
  const placeOf = (fields: Partial<HostAccess>) => placeOfHost({ ...HOST, ...fields });
  const places = [
    placeOf({}),
    placeOf({ port: 2222 }),
    placeOf({ auType: 2, credentialId: 'both' }),
    placeOf({ proxyType: 1, proxyId: 'tunnel' }),
    placeOf({ proxyType: 2, jumpId: 'jump' }),
  ];
  expect(new Set(places).size).toBe(places.length);
  // Settings that aren't in force make no difference, nor does another secret.
  expect(placeOf({ credentialId: 'both', jumpId: 'jump', pass: 'new', auType: 1 })).toBe(places[0]);
  expect(() => placeOf({ auType: 2, credentialId: 'gone' })).toThrow('此服务器的登录凭证已不存在');
});

test('the way through a proxy is open when the options are ready, and they say which one it is', async () => {
  const proxy = await startSocksProxy();
  const { host, port } = proxy;
  insertRow(requireHandle('dataSource'), SavedProxy, { id: 'socks', host, port, protocol: 2 });
  const options = await buildSshConnectConfig({ ...HOST, host, port, proxyType: 1, proxyId: 'socks' });
  expect(options).toMatchObject({ road: `${host}:${port}`, transport: { destroyed: false } });
  options.transport?.destroy();
  await proxy.close();
});

test('whoever counts on the own way of an unreachable jump host is told that it is not used', async () => {
  const port = await freePort();
  const jump = { host: '127.0.0.1', port, user: 'me', proxyId: 'tunnel' };
  insertRow(requireHandle('dataSource'), Terminal, { ...jump, id: 'direct', proxyType: 0 });
  insertRow(requireHandle('dataSource'), Terminal, { ...jump, id: 'chained', proxyType: 1 });
  const through = (jumpId: string) => prepareConnection({ ...HOST, proxyType: 2, jumpId }, PERSON);
  const hint = '它自己的代理或跳板机不起作用';
  await expect(through('chained')).rejects.toThrow(hint);
  await expect(through('direct')).rejects.toThrow(/（127\.0\.0\.1:\d+）$/);
});

test('a change of the keepalive setting counts from the next connection on', async () => {
  const heartbeatWith = async (enabled: number, interval: number) => {
    requireHandle('store').set('app.terminal.keepAlive', { enabled, interval });
    return buildSshConnectConfig(HOST);
  };
  expect(await heartbeatWith(1, 10)).toMatchObject({ keepaliveIntervalMs: 10_000, keepaliveCountMax: 3 });
  // An agent's task gets heartbeats even where the person has turned them off: it would wait for good on a
  // dead line.
  for (const enabled of [0, 1])
    expect(await heartbeatWith(enabled, 60)).toMatchObject({ keepaliveIntervalMs: 15_000 });
});
