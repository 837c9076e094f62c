import { text } from 'node:stream/consumers';
import tls from 'node:tls';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AiService } from '../../../test/peers/ai_service';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { makeCertificate, startSocksProxy } from '../../../test/peers/proxies';
import { buildSettings } from '../../common/build_settings';
import { addProxy } from '../proxy/saved_proxies';
import { AiClient } from './client';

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

test('a conversation is posted once, and its answer is read as it arrives', async () => {
  const client = new AiClient(direct);
  const request = { headers: { 'x-api-key': 'key' }, secret: 'key', body: '{"model":"x"}' };
  let finish = () => {};
  service.answer = async (asked, response) => {
    response.write(await text(asked));
    finish = () => response.end(' end');
  };
  const answer = await client.send({ ...request, url: `http://user:p%40ss%!@127.0.0.1:${port}/v1/messages` });
  const parts = answer.body[Symbol.asyncIterator]();
  expect(String((await parts.next()).value)).toBe(request.body);
  finish();
  expect(String((await parts.next()).value)).toBe(' end');
  const login = Buffer.from('user:p@ss%!').toString('base64');
  expect(service.requests[0]).toMatchObject({
    method: 'POST',
    headers: { 'x-api-key': 'key', authorization: `Basic ${login}` },
  });

  service.say(307, '', { location: '/elsewhere' });
  const moved = client.send({ ...request, url: `http://127.0.0.1:${port}/` });
  await expect(moved).rejects.toMatchObject({ status: 307, headers: { location: '/elsewhere' } });
  expect(service.requests).toHaveLength(2);

  service.answer = () => {};
  const cancel = new AbortController();
  const hung = client.send({ ...request, url: `http://127.0.0.1:${port}/`, signal: cancel.signal });
  cancel.abort();
  await expect(hung).rejects.toThrow();
  await client.close();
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
