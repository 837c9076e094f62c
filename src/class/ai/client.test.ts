import type { ServerResponse } from 'node:http';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import tls from 'node:tls';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AiService } from '../../../test/peers/ai_service';
import { freePort } from '../../../test/peers/free_port';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { makeCertificate, startHttpProxy, startSocksProxy } from '../../../test/peers/proxies';
import { until } from '../../../test/peers/until';
import { buildSettings } from '../../common/build_settings';
import { addProxy } from '../proxy/saved_proxies';
import { AiClient } from './client';
import type { AiRoute } from './network';
import { normalizeAiError } from './provider_error';

let data: Handles;
let service: AiService;
let port: number;

beforeEach(async () => {
  data = openHandles();
  service = new AiService();
  port = await service.listen();
});
afterEach(() => {
  vi.restoreAllMocks();
  service.close();
  data.close();
});

const direct = { source: 'official', vendor: 'openai', proxyType: 0, proxyId: '' } as const;

const asked = { headers: {}, secret: '', body: '{"model":"x"}' };
const here = () => `http://127.0.0.1:${port}/v1/messages`;

test('a conversation is posted once, and its answer is read as it arrives', async () => {
  const client = new AiClient(direct);
  let finish = () => {};
  service.answer = async (request, response) => {
    response.write(await text(request));
    finish = () => response.end(' end');
  };
  const headers = { 'X-Api-Key': 'old', Accept: 'text/plain', 'x-api-key': 'key' };
  const url = `http://user:p%40ss%!@127.0.0.1:${port}/v1/messages`;
  const heard = await client.stream({ ...asked, headers, url }, async ({ body }) => {
    const parts: string[] = [];
    for await (const part of body) {
      parts.push(String(part));
      finish();
    }
    return parts;
  });
  expect(heard).toEqual([asked.body, ' end']);
  const login = Buffer.from('user:p@ss%!').toString('base64');
  const [request] = service.requests;
  expect(request).toMatchObject({ method: 'POST', headers: { authorization: `Basic ${login}` } });
  expect(request?.headersDistinct).toMatchObject({ 'x-api-key': ['key'], accept: ['text/plain'] });

  service.say(307, '', { location: '/elsewhere' });
  const moved = client.read({ ...asked, url: here() });
  await expect(moved).rejects.toMatchObject({ status: 307, headers: { location: '/elsewhere' } });
  expect(service.requests).toHaveLength(2);
  await client.close();
});

test('whoever has heard enough leaves the connection to the next request', async () => {
  const client = new AiClient(direct);
  let finish = () => {};
  service.answer = (_, response) => {
    response.write('enough');
    finish = () => response.end(' and more');
  };
  const ask = () =>
    client.stream({ ...asked, url: here() }, async ({ body }) => {
      for await (const part of body) return String(part);
      return '';
    });
  await until(async () => {
    expect(await ask()).toBe('enough');
    finish();
    const [before, last] = service.requests.slice(-2);
    expect(last && last.socket === before?.socket).toBe(true);
  });
  await client.close();
});

test.each([
  ['gzip', gzipSync],
  ['deflate', deflateSync],
  ['br', brotliCompressSync],
  ['gzip, BR', (plain: string) => brotliCompressSync(gzipSync(plain))],
])('what comes as %s is unpacked, refusals too, and its limit counts unpacked', async (packing, pack) => {
  const client = new AiClient(direct);
  const answer = (status: number, plain: string) => {
    service.answer = (_, response) =>
      response.writeHead(status, { 'content-encoding': packing }).end(pack(plain));
  };
  answer(200, '{"answer":"好"}');
  expect(await client.read({ ...asked, url: here() })).toEqual({ answer: '好' });
  answer(400, '{"error":"没有"}');
  const refusal = { status: 400, body: { error: '没有' } };
  await expect(client.read({ ...asked, url: here() })).rejects.toMatchObject(refusal);
  answer(500, ' '.repeat(100_000));
  const body = '\n[响应内容已截断]';
  await expect(client.read({ ...asked, url: here() })).rejects.toMatchObject({ status: 500, body });
  answer(200, ' '.repeat(17 * 1024 * 1024));
  await expect(client.read({ ...asked, url: here() })).rejects.toThrow('内容过长');
  await client.close();
});

/** A server that accepts connections and never says a word. */
async function startSilentServer() {
  const sockets: Socket[] = [];
  const server = createServer((socket) => sockets.push(socket.on('error', () => {})));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const close = () => {
    for (const socket of sockets) socket.destroy();
    server.close();
  };
  return { port: (server.address() as AddressInfo).port, sockets, close };
}

test('whoever says nothing is given up, and a stop is heard meanwhile', async () => {
  const silent = await startSilentServer();
  const protocols = [0, 1, 2] as const;
  for (const protocol of protocols) {
    const fields = { name: 'p', host: '127.0.0.1', port: silent.port, user: '', pass: '' };
    addProxy({ ...fields, protocol }, `silent ${protocol}`);
  }
  const tlsServer = `https://127.0.0.1:${silent.port}`;
  const cases: [way: AiRoute, url: string][] = [
    [direct, tlsServer],
    ...protocols.map((protocol): [AiRoute, string] => [
      { ...direct, proxyType: 1, proxyId: `silent ${protocol}` },
      here(),
    ]),
  ];
  for (const [way, url] of cases) {
    const hasty = new AiClient(way, { reachMs: 50 });
    await expect(hasty.read({ ...asked, url })).rejects.toMatchObject({ code: 'ETIMEDOUT' });
    await hasty.close();

    const client = new AiClient(way);
    const stop = new AbortController();
    const reached = silent.sockets.length;
    const stopped = expect(client.read({ ...asked, url, signal: stop.signal })).rejects.toBe('enough');
    await until(() => expect(silent.sockets.length).toBeGreaterThan(reached));
    stop.abort('enough');
    await stopped;
    await client.close();
  }
  silent.close();

  const client = new AiClient(direct, { silenceMs: 50 });
  for (const answer of [() => {}, (_: unknown, response: ServerResponse) => response.write('half')]) {
    service.answer = answer;
    await expect(client.read({ ...asked, url: here() })).rejects.toMatchObject({ code: 'ETIMEDOUT' });
    const stop = new AbortController();
    const stopped = expect(client.read({ ...asked, url: here(), signal: stop.signal })).rejects.toBe(
      'enough',
    );
    await until(() => expect(service.requests.length % 2).toBe(0));
    stop.abort('enough');
    await stopped;
  }
  await client.close();
});

test('whoever keeps saying something is waited for, however slow', async () => {
  const client = new AiClient(direct, { silenceMs: 1500 });
  service.answer = async (_, response) => {
    for (let said = 0; said < 30; said += 1) {
      response.write('.');
      await setTimeout(100);
    }
    response.end();
  };
  expect(await client.read({ ...asked, url: here() })).toBe('.'.repeat(30));
  await client.close();
});

test('a proxy may want a name alone', async () => {
  const proxy = await startHttpProxy({ login: { username: 'name', password: '' } });
  addProxy({ name: 'p', host: proxy.host, port: proxy.port, protocol: 0, user: 'name', pass: '' }, 'name');
  const client = new AiClient({ ...direct, proxyType: 1, proxyId: 'name' });
  expect(await client.read({ ...asked, url: here() })).toEqual({});
  await client.close();
  await proxy.close();
});

test('a failure of the way is named by its cause', async () => {
  const client = new AiClient(direct);
  const refusedPort = await freePort();
  addProxy({ name: 'p', host: '127.0.0.1', port: refusedPort, protocol: 2, user: '', pass: '' }, 'gone');
  const throughGone = new AiClient({ ...direct, proxyType: 1, proxyId: 'gone' });
  const secure = new AiService(makeCertificate());
  const securePort = await secure.listen();
  const cases: [client: AiClient, url: string, cause: string][] = [
    [client, `http://127.0.0.1:${refusedPort}/`, '无法连接服务商'],
    [throughGone, here(), '无法连接服务商'],
    [client, 'http://nowhere.invalid/', '无法解析服务商地址'],
    [client, `https://localhost:${securePort}/`, '服务商 HTTPS 证书不受信任'],
    [client, `https://127.0.0.1:${port}/`, '服务器没有按 HTTPS 回应'],
    [client, here(), '服务商连接已中断'],
    [client, `${here()}?packed`, '服务商连接已中断'],
  ];
  service.answer = ({ url }, response) => {
    if (url?.endsWith('packed')) response.setHeader('content-encoding', 'gzip').end('no gzip');
    else response.write('half', () => response.destroy());
  };
  for (const [way, url, cause] of cases) {
    const error = normalizeAiError(await way.read({ ...asked, url }).catch((failure) => failure));
    expect(error).toMatchObject({ status: 0, type: 'network_error' });
    expect(error.message.startsWith(cause), error.message).toBe(true);
  }
  secure.close();
  await Promise.all([client.close(), throughGone.close()]);
});

test('a vendor’s own host is where the public resolver says, also for a proxy that takes numbers', async () => {
  const { key, certificate } = makeCertificate();
  const resolver = new AiService({ key, certificate });
  const resolverPort = await resolver.listen();
  buildSettings.nameService = { address: `https://127.0.0.1:${resolverPort}/dns-query`, host: 'localhost' };
  const connect = tls.connect;
  vi.spyOn(tls, 'connect').mockImplementation(((settings: tls.ConnectionOptions) =>
    connect({ ...settings, ca: certificate })) as typeof connect);
  resolver.answer = ({ url }, response) => {
    const answer = { Status: 0, Answer: [{ type: 1, TTL: 60, data: '127.0.0.1' }] };
    response.end(JSON.stringify(url?.endsWith('type=A') ? answer : { Status: 3 }));
  };
  service.say(200, { data: [] });
  const proxy = await startSocksProxy();
  addProxy({ name: 'p', host: proxy.host, port: proxy.port, protocol: 2, user: '', pass: '' }, 'proxy');
  const url = `http://api.openai.com:${port}/v1/models`;
  for (const way of [direct, { ...direct, proxyType: 1, proxyId: 'proxy' }]) {
    const client = new AiClient(way);
    expect(await client.read({ url, headers: {}, secret: '' })).toEqual({ data: [] });
    expect(service.requests.at(-1)?.headers.host).toBe(`api.openai.com:${port}`);
    await client.close();
  }
  expect(new Set(proxy.targets)).toEqual(new Set([`127.0.0.1:${resolverPort}`, `127.0.0.1:${port}`]));
  await proxy.close();
  resolver.close();
});
