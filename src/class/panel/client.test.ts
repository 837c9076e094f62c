/*
 * Runs a `PanelClient` against a test panel and checks when it binds, when it repeats a question
 * and what it sends. `panel.answers` replaces the answer to an endpoint, and `panel.asked` records
 * the questions in order, so the tests compare that list with the steps they expect. A new secure
 * panel starts before each test, and its certificate goes into the memory that the clients share.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startPanel, type TestPanel } from '../../../test/peers/panel';
import type { PanelErrorCode } from '../../types/panel';
import { PanelClient } from './client';

let panel: TestPanel;
let client: PanelClient;
let certificate = '';
const memory = {
  known: () => certificate,
  remember: (shown: string) => {
    certificate = shown;
  },
};
const clientFor = (changes = {}) =>
  new PanelClient(
    { url: panel.url, secretKey: panel.key, token: panel.token, proxyId: '', ...changes },
    memory,
  );
const endpoints = () => panel.asked.map(([endpoint]) => endpoint);

beforeEach(async () => {
  panel = await startPanel({ secure: true });
  certificate = panel.certificate;
  client = clientFor();
});
afterEach(() => panel.close());

test('a panel that has forgotten this machine is asked once to let it in, for everybody', async () => {
  expect(await client.request('sysloads')).toMatchObject({ cpu: { cores: 4 } });
  expect(endpoints()).toEqual(['sysloads', 'bind', 'sysloads']);
  // The key goes out with the binding alone, not with ordinary questions.
  expect(panel.asked[0]?.[1]).not.toHaveProperty('secretKey');
  expect(panel.asked[1]?.[1]).toMatchObject({ secretKey: panel.key });

  panel.isBound = false;
  panel.asked.length = 0;
  // `rebind` starts its binding before either refusal can arrive. A refused caller then joins that
  // binding or, if it has finished, sees a newer version and just asks again.
  const all = [client.request('sysloads'), client.request('tmpUrl'), client.rebind()];
  expect(await Promise.all(all)).toMatchObject([{}, expect.stringMatching(/^\//), undefined]);
  expect(endpoints().filter((endpoint) => endpoint === 'bind')).toHaveLength(1);
});

test('a late refusal from before the binding only asks again', async () => {
  let answerLate = () => {};
  panel.answers.tmpUrl = () =>
    new Promise((answer) => {
      // The refusal has to be recognized in spite of the spaces and the small letters.
      answerLate = () => answer({ code: 1, message: ' ip 地址未绑定 ' });
    });
  const late = client.request('tmpUrl');
  // The panel must hold this question before the next one binds, or it would not be refused late.
  await expect.poll(endpoints).toEqual(['tmpUrl']);
  await client.request('sysloads');
  // The held question keeps its answer, while its repetition gets the panel's usual one.
  panel.answers = {};
  answerLate();
  expect(await late).toMatch(/^\//);
  expect(endpoints().filter((endpoint) => endpoint === 'bind')).toHaveLength(1);
});

test('a panel that refuses to bind is not asked again until a person does it', async () => {
  panel.answers.bind = () => ({ code: 1, message: '密钥无效' });
  const unbound = { code: 'PANEL_IP_NOT_BOUND' };
  await expect(client.request('sysloads')).rejects.toMatchObject({
    ...unbound,
    message: '面板未允许本机的 IP 地址，重新绑定失败：密钥无效',
  });
  // The failed binding has used up the client's own attempt, so this refusal is passed on without
  // another bind.
  await expect(client.request('tmpUrl')).rejects.toMatchObject(unbound);
  expect(endpoints()).toEqual(['sysloads', 'bind', 'tmpUrl']);
  panel.answers = {};
  await client.rebind();
  // This answer lets the client bind by itself once more, which the next part needs.
  expect(await client.request('tmpUrl')).toMatch(/^\//);

  // Now the panel refuses even after a successful binding. The first request asks, binds and asks
  // again; the second asks once and gives up, which makes four questions.
  panel.answers.sysloads = () => ({ code: 1, message: 'IP地址未绑定' });
  panel.asked.length = 0;
  await expect(client.request('sysloads')).rejects.toMatchObject(unbound);
  await expect(client.request('sysloads')).rejects.toMatchObject(unbound);
  expect(endpoints()).toEqual(['sysloads', 'bind', 'sysloads', 'sysloads']);
});

test('every other failure has its code, and neither binds nor tells a secret', async () => {
  // Sent with status 403, this text must not count as a missing binding.
  const unbound = JSON.stringify({ code: 1, message: 'IP地址未绑定' });
  const cases: [TestPanel['answers'][string], PanelErrorCode, string][] = [
    [(response) => response.writeHead(403).end(unbound), 'PANEL_REQUEST_FAILED', '面板请求失败（HTTP 403）'],
    [
      (response) => response.writeHead(307, { Location: `${panel.url}/kvTerm/tmpUrl` }).end(),
      'PANEL_REQUEST_FAILED',
      '面板请求失败（HTTP 307）',
    ],
    [() => '<html>', 'PANEL_INVALID_RESPONSE', '无法识别面板的回答'],
    [() => '{"code":null}', 'PANEL_INVALID_RESPONSE', '无法识别面板的回答'],
    [() => ({ code: 7, message: null }), 'PANEL_REQUEST_FAILED', '面板报告了错误'],
    [() => ({ code: 7, message: `x ${panel.token}` }), 'PANEL_REQUEST_FAILED', 'x [已隐藏]'],
    [(response) => void response.destroy(), 'PANEL_REQUEST_FAILED', '无法连接面板，请检查网络和面板地址'],
  ];
  for (const [answer, code, message] of cases) {
    panel.answers.sysloads = answer;
    await expect(client.request('sysloads')).rejects.toMatchObject({ code, message });
  }
  // One question for each case: a followed redirect, a repetition or a binding would add an entry.
  expect(endpoints()).toEqual(cases.map(() => 'sysloads'));
});

test('what could not be sent safely is not sent', async () => {
  const port = new URL(panel.url).port;
  for (const url of ['', 'file:///x', `https://a:b@127.0.0.1:${port}`, `${panel.url}/?a=1`])
    await expect(clientFor({ url }).request('sysloads')).rejects.toMatchObject({ code: 'PANEL_INVALID_URL' });
  for (const token of ['short', `密${panel.token}`])
    await expect(clientFor({ token }).request('sysloads')).rejects.toMatchObject({
      code: 'PANEL_INVALID_CREDENTIALS',
    });
  expect(endpoints()).toEqual([]);
  // A bare question mark leaves the query empty, so this address is accepted.
  await clientFor({ url: `${panel.url}/?` }).request('sysloads');
});

test('whoever gives up takes nothing from the others, and a client that has gone ends them all', async () => {
  let letIn = () => {};
  panel.answers.bind = () =>
    new Promise<void>((answer) => {
      letIn = answer;
    });
  const patience = new AbortController();
  const impatient = client.request('tmpUrl', patience.signal);
  const patient = client.request('sysloads');
  // Giving up has to happen while the binding runs, since that is the wait that both callers
  // share.
  await expect.poll(() => endpoints().includes('bind')).toBe(true);
  patience.abort(new Error('gave up'));
  await expect(impatient).rejects.toThrow('gave up');
  letIn();
  expect(await patient).toMatchObject({ cpu: {} });
  // The impatient caller's first question is the only one, as it doesn't repeat it after the
  // binding.
  expect(endpoints().filter((endpoint) => endpoint === 'tmpUrl')).toHaveLength(1);

  panel.isBound = false;
  // The second binding is never let in, so nothing but `dispose` can end this wait.
  const waiting = client.request('sysloads');
  await expect.poll(() => endpoints().filter((endpoint) => endpoint === 'bind').length).toBe(2);
  client.dispose();
  await expect(waiting).rejects.toThrow('请求已取消');
  await expect(client.rebind()).rejects.toThrow('请求已取消');
});

test('another server in the place of the panel gets nothing', async () => {
  const own = await startPanel({ secure: true });
  const port = Number(new URL(own.url).port);
  const { url, key: secretKey, token } = own;
  const secure = clientFor({ url, secretKey, token });
  // The shared memory still holds the certificate of the panel from `beforeEach`, so it is changed
  // before `secure` first connects.
  certificate = own.certificate;
  await secure.rebind();
  await own.close();
  // It takes over the same port, so the client's address now leads to a server with another
  // certificate.
  const other = await startPanel({ secure: true, port });
  try {
    await expect(secure.request('sysloads')).rejects.toMatchObject({ code: 'PANEL_CERTIFICATE_CHANGED' });
    // The certificate is checked before the question is sent, so not even the endpoint arrives.
    expect(other.asked).toEqual([]);
  } finally {
    await other.close();
  }
});

test('without TLS the key leaves only when a person binds', async () => {
  const open = await startPanel();
  const { url, key: secretKey, token } = open;
  const plain = clientFor({ url, secretKey, token });
  const unbound = { code: 'PANEL_IP_NOT_BOUND' };
  // The address isn't https and nobody has called `awaitBinding`, so the refusal is passed on and
  // no binding starts.
  await expect(plain.request('sysloads')).rejects.toMatchObject(unbound);
  expect(JSON.stringify(open.asked)).not.toContain(secretKey);
  // A direct call skips that condition, since here the person has asked for it.
  await plain.rebind();
  expect(await plain.request('sysloads')).toMatchObject({ cpu: {} });
  await open.close();
});
