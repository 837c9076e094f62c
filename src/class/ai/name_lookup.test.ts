import type { LookupAddress, LookupOptions } from 'node:dns';
import { Agent } from 'undici';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { AiService } from '../../../test/peers/ai_service';
import { makeCertificate } from '../../../test/peers/proxies';
import { buildSettings } from '../../common/build_settings';
import { createAiLookup, createCloudflareDohResolver, type ResolveName } from './name_lookup';

const HOST = 'api.openai.com';

let service: AiService;
let dispatcher: Agent;
/** What the resolver says of each kind of record. */
let answers: Record<string, unknown>;
let asked: string[];

beforeAll(async () => {
  const certificate = makeCertificate();
  service = new AiService(certificate);
  const port = await service.listen();
  buildSettings.nameService = { address: `https://127.0.0.1:${port}/dns-query`, host: 'localhost' };
  dispatcher = new Agent({ connect: { ca: certificate.certificate, servername: 'localhost' } });
});
afterAll(async () => {
  await dispatcher.destroy();
  service.close();
});
beforeEach(() => {
  asked = [];
  answers = {};
  service.answer = ({ url, headers }, response) => {
    const query = new URL(`https://x${url}`).searchParams;
    expect(headers).toMatchObject({ accept: 'application/dns-json', host: 'localhost' });
    asked.push(`${query.get('name')} ${query.get('type')}`);
    const answer = answers[query.get('type') ?? ''];
    response.end(typeof answer === 'string' ? answer : JSON.stringify(answer));
  };
});

const record = (data: string, TTL = 60) => ({ name: HOST, type: data.includes(':') ? 28 : 1, TTL, data });
const found = (...data: string[]) => ({ Status: 0, Answer: data.map((one) => record(one)) });

const ask = (
  lookup: ReturnType<typeof createAiLookup>,
  host: string,
  options: LookupOptions = {},
): Promise<string | LookupAddress[]> =>
  new Promise((resolve, reject) =>
    lookup(host, options, (error, address) => (error ? reject(error) : resolve(address))),
  );

test('only the official hosts of some vendors are asked of the public resolver, and those of nobody else', async () => {
  const resolver = vi.fn<ResolveName>(async () => [{ address: '203.0.113.1', family: 4, ttl: 1 }]);
  const system = vi.fn((_host, _options, callback) => callback(null, '198.51.100.1', 4));
  const cases: [source: 'official' | 'relay', vendor: string, host: string, address: string][] = [
    ['official', 'openai', HOST, '203.0.113.1'],
    ['official', 'anthropic', '[API.anthropic.com]', '203.0.113.1'],
    ['official', 'google', 'generativelanguage.googleapis.com', '203.0.113.1'],
    ['relay', 'openai', HOST, '198.51.100.1'],
    ['official', 'openai', 'gateway.example', '198.51.100.1'],
    ['official', 'deepseek', 'api.deepseek.com', '198.51.100.1'],
  ];
  for (const [source, vendor, host, address] of cases) {
    expect(await ask(createAiLookup({ source, vendor }, resolver, system), host, { family: 4 })).toBe(
      address,
    );
  }
  resolver.mockRejectedValue(new Error('down'));
  const lookup = createAiLookup({ source: 'official', vendor: 'openai' }, resolver, system);
  await expect(ask(lookup, HOST)).rejects.toThrow('down');
  expect(system).toHaveBeenCalledTimes(3);
});

test('connections take turns with the addresses, which are asked for once while they hold', async () => {
  answers = {
    A: found('203.0.113.9', '203.0.113.1', '203.0.113.9', 'no address'),
    AAAA: found('2001:db8::1'),
  };
  const resolver = createCloudflareDohResolver(dispatcher);
  const lookup = createAiLookup({ source: 'official', vendor: 'openai' }, resolver);
  const turns = await Promise.all([1, 2, 3].map(() => ask(lookup, HOST, { family: 4 })));
  expect(turns).toEqual(['203.0.113.1', '203.0.113.9', '203.0.113.1']);
  expect(asked).toEqual([`${HOST} A`]);
  expect(await ask(lookup, HOST, { all: true })).toMatchObject([
    { address: '203.0.113.1', family: 4, ttl: 60 },
    { address: '203.0.113.9', family: 4 },
    { address: '2001:db8::1', family: 6 },
  ]);
  expect(asked).toEqual([`${HOST} A`, `${HOST} AAAA`]);
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 61_000);
  await ask(lookup, HOST, { family: 4 });
  vi.restoreAllMocks();
  expect(asked).toHaveLength(3);
});

test('the resolver says why there is no address, and one kind of address is enough', async () => {
  const cases: [answer: unknown, code: string | undefined, message: RegExp][] = [
    [{ Status: 3 }, 'ENOTFOUND', /NXDOMAIN for api.openai.com/],
    [{ Status: 2 }, 'EAI_AGAIN', /status 2 for api.openai.com/],
    [{}, 'EAI_AGAIN', /status -1/],
    [{ Status: 0, Answer: [{ type: 5, data: 'cdn.example' }] }, 'ENODATA', /no usable A records/],
    ['', undefined, /JSON/],
  ];
  for (const [answer, code, message] of cases) {
    answers = { A: answer, AAAA: { Status: 3 } };
    const resolve = createCloudflareDohResolver(dispatcher);
    const error: unknown = await resolve(HOST).catch((reason) => reason);
    expect(error).toMatchObject({ message: expect.stringMatching(message), ...(code && { code }) });
    answers.AAAA = found('2001:db8::1');
    expect(await resolve(HOST)).toMatchObject([{ address: '2001:db8::1' }]);
  }
});
