/*
 * Runs model discovery end to end against a local HTTP service and checks what comes back, what
 * the service received and what reached the console. A test sets how the shared service answers,
 * then calls `discover`, which saves a provider and asks for its models. The setup opens new
 * handles, a new service and new console spies for each test, so nothing carries over. The
 * teardown searches the recorded console output for the usual key, so every test also checks that
 * this key isn't logged.
 */
import { pipeline } from 'node:stream';
import tls from 'node:tls';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AiService } from '../../../test/peers/ai_service';
import { type Handles, openHandles } from '../../../test/peers/handles';
import {
  makeCertificate,
  startHttpProxy,
  startHttpsProxy,
  startSocksProxy,
} from '../../../test/peers/proxies';
import { AiProvider } from '../../services/ai';
import type { AiProviderFields } from '../../types/ai_provider';
import { addProxy } from '../proxy/saved_proxies';

/**
 * The helper and the teardown search for exactly this string. A test that uses another key has to
 * look for that one itself.
 */
const KEY = 'sk-test-0123456789abcdef';

let data: Handles;
let service: AiService;
let port: number;
let logged: ReturnType<typeof vi.spyOn>[];

beforeEach(async () => {
  data = openHandles();
  service = new AiService();
  port = await service.listen();
  logged = (['log', 'warn', 'error'] as const).map((level) =>
    vi.spyOn(console, level).mockImplementation(() => {}),
  );
});
afterEach(() => {
  // The calls become text before the mocks are restored, so the check doesn't depend on what
  // restoring does to their records. The expectation stands last, so that a failure still leaves
  // the service and the handles closed.
  const log = JSON.stringify(logged.map((spy) => spy.mock.calls));
  vi.restoreAllMocks();
  service.close();
  data.close();
  expect(log).not.toContain(KEY);
});

/**
 * Saves a provider and discovers its models by its id. `fields` is spread last, so it can replace
 * the vendor, the address or the key. A failed fetch has to come back as data with a `fetchError`;
 * a result that isn't `ok` throws here and fails the test.
 */
async function discover(fields: AiProviderFields = {}) {
  const baseUrl = `http://127.0.0.1:${port}`;
  const added = await AiProvider.add({ vendor: 'openai', baseUrl, apiKey: KEY, ...fields });
  if (!added.ok) throw new Error(added.error);
  const discovered = await AiProvider.modelDiscover(added.data.id);
  if (!discovered.ok) throw new Error(discovered.error);
  expect(JSON.stringify([added, discovered])).not.toContain(KEY);
  return discovered.data;
}

test('each vendor is asked in its own way, and known models come first', async () => {
  // Each list holds one model with a built-in template and one without, hence the counts of 1 and
  // 1 below. The first also has a repeated id and an empty entry, and neither may add a candidate.
  const cases: [vendor: string, path: string, header: string, value: string, answer: object][] = [
    [
      'openai',
      '/v1/models',
      'authorization',
      `Bearer ${KEY}`,
      {
        data: [
          { id: 'text-embedding-4-large' },
          { id: 'gpt-5.5', display_name: 'Remote' },
          { id: 'gpt-5.5' },
          {},
        ],
      },
    ],
    ['anthropic', '/v1/models', 'x-api-key', KEY, { data: [{ id: 'new' }, { id: 'claude-opus-5' }] }],
    [
      'google',
      '/v1beta/models',
      'x-goog-api-key',
      KEY,
      { models: [{ name: 'models/x', displayName: 'X' }, { name: 'models/gemini-2.5-pro' }] },
    ],
  ];
  const found: unknown[] = [];
  for (const [vendor, path, header, value, answer] of cases) {
    service.say(200, answer);
    // The base address keeps its version part, such as `/v1beta`, and the request must still
    // arrive at exactly `path`.
    const baseUrl = `http://127.0.0.1:${port}${path.replace('/models', '')}`;
    const { models, ...rest } = await discover({ vendor, baseUrl });
    expect(rest).toMatchObject({ source: 'remote', fetched: true, verifiedCount: 1, unverifiedCount: 1 });
    expect(service.requests.at(-1)).toMatchObject({ url: path, headers: { [header]: value } });
    found.push(models.map(({ model, name, capabilitySource }) => `${model} ${name} ${capabilitySource}`));
  }
  // The known model comes first although two of the services list it second. Its built-in name
  // wins over the remote `Remote`, while the unknown `x` takes the service's `displayName`. The
  // prefix `models/` is gone.
  expect(found).toEqual([
    ['gpt-5.5 GPT-5.5 remote', 'text-embedding-4-large text-embedding-4-large remote_unverified'],
    ['claude-opus-5 Claude Opus 5 remote', 'new new remote_unverified'],
    ['gemini-2.5-pro Gemini 2.5 Pro remote', 'x X remote_unverified'],
  ]);
  // Each case sends one request and the list isn't emptied in between, so index 1 is the request
  // of the second case, `anthropic`.
  expect(service.requests[1]?.headers['anthropic-version']).toBe('2023-06-01');
});

test('a refusal is told in the words of the service, after one request', async () => {
  const url = `url: http://127.0.0.1:${port}/v1/models`;
  // An empty body leaves no blank line in the message. The redirect leads to another origin, so
  // the client hands it back as the answer and it counts as a refusal. The last two cases succeed
  // over HTTP but hold no array, which reads as an empty list.
  const cases: [status: number, body: unknown, headers: Record<string, string>, error: string][] = [
    [
      401,
      { error: { message: `Incorrect API key provided: ${KEY}` } },
      { 'x-request-id': 'r1' },
      `请求失败：HTTP 401 Unauthorized\n{"error":{"message":"Incorrect API key provided: ****"}}\n${url}\nrequest-id: r1`,
    ],
    [429, '', { 'retry-after': '3' }, `请求失败：HTTP 429 Too Many Requests\n${url}`],
    [302, '', { location: 'http://localhost:1/' }, `请求失败：HTTP 302 Found\n${url}`],
    [200, '<!doctype html><p>Sign in</p>', {}, '服务商没有返回模型'],
    [200, { data: { id: 'gpt-5.5' } }, {}, '服务商没有返回模型'],
  ];
  for (const [status, body, headers, fetchError] of cases) {
    service.requests.length = 0;
    service.say(status, body, headers);
    const found = await discover();
    expect(found).toMatchObject({ source: 'fallback', fetched: false, fetchError });
    expect(found.models).toContainEqual({ model: 'gpt-5.5', name: 'GPT-5.5', capabilitySource: 'fallback' });
    // Neither a refusal nor an empty list is tried again.
    expect(service.requests).toHaveLength(1);
  }
});

test('the key is masked wherever a service repeats it, and in an address that holds it', async () => {
  // The slash and the plus sign give this key several spellings: as it is in the path, with `\/`
  // in the JSON body, and percent-encoded in the query. All of them must be masked.
  const apiKey = 'sk/other+key';
  const body = JSON.stringify({ message: apiKey }).replaceAll('/', '\\/');
  service.answer = (_, response) =>
    response.writeHead(401, `No ${apiKey}`, { 'x-request-id': apiKey }).end(body);
  const origin = `http://127.0.0.1:${port}`;
  const found = await discover({ apiKey, baseUrl: `${origin}/${apiKey}/v1?k=${encodeURIComponent(apiKey)}` });
  expect(found).toMatchObject({
    fetchError: [
      '请求失败：HTTP 401 No ****',
      '{"message":"****"}',
      `url: ${origin}/****/v1/models?k=****`,
      'request-id: ****',
    ].join('\n'),
  });
  // The teardown looks for the usual key only. This pattern matches the plus sign both as it is
  // and as the three characters `%2B`.
  expect(JSON.stringify(logged.map((spy) => spy.mock.calls))).not.toMatch(/other.{1,3}key/);
});

test('a page of any length, cut and without an end, is told as far as it goes', async () => {
  service.answer = (_, response) => {
    // These are 90,000 bytes, as each character takes three, and the response is never ended. The
    // client stops after 65,536 bytes, so it doesn't wait for an end. The message then keeps 4096
    // characters of them.
    response.writeHead(500).write('错'.repeat(30_000));
  };
  const found = await discover();
  expect(found).toMatchObject({
    fetchError: expect.stringMatching(/^请求失败：HTTP 500 .*\n错{4096}\nurl: /),
  });
  service.requests.length = 0;
  // The client accepts 16,777,216 bytes in one piece, so the seventeenth million goes over the
  // limit and ends the reading.
  const endless = function* () {
    for (;;) yield Buffer.alloc(1_000_000, ' ');
  };
  service.answer = (_, response) => pipeline(endless, response, () => {});
  expect(await discover()).toMatchObject({ fetchError: '服务商返回的内容过长' });
  expect(service.requests).toHaveLength(1);
});

test('a redirect at the same origin is followed, one that leads nowhere ends', async () => {
  service.answer = ({ url }, response) => {
    if (url === '/v1/models') response.writeHead(308, { location: '/v1/models/' }).end();
    else response.end(JSON.stringify({ data: [{ id: 'gpt-5.5' }] }));
  };
  expect(await discover()).toMatchObject({ source: 'remote' });
  service.requests.length = 0;
  service.say(302, '', { location: '/v1/models' });
  expect(await discover()).toMatchObject({ fetchError: expect.stringContaining('HTTP 302') });
  // The address redirects to itself. The client follows five redirects and then returns the sixth
  // answer, a 302, as it is.
  expect(service.requests.length).toBeLessThan(10);
});

test('what the network breaks off is asked for once more', async () => {
  let limit = new AbortController();
  // Puts the time limit in the test's hands. Each call makes a new controller, so the second try
  // starts with a signal that hasn't fired, and `runOut` stops whichever try is current.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    limit = new AbortController();
    return limit.signal;
  });
  // The client recognises a timeout by this name and gives it the code `ETIMEDOUT`, which
  // discovery tries again.
  const runOut = () => limit.abort(new DOMException('', 'TimeoutError'));
  const list = JSON.stringify({ data: [{ id: 'gpt-5.5' }] });
  // A timeout and a closed connection, each once before any answer and once in the middle of one.
  const faults: [fault: AiService['answer'], cause: string][] = [
    [runOut, '连接服务商超时'],
    [({ socket }) => socket.destroy(), '服务商连接已中断'],
    [
      (_, response) => {
        response.writeHead(200).write('{"data":');
        setTimeout(runOut, 20);
      },
      '连接服务商超时',
    ],
    [
      ({ socket }, response) => {
        // The length promises the whole list but only nine characters come, so the closed socket
        // can't pass for a normal end.
        response.writeHead(200, { 'content-length': list.length }).write(list.slice(0, 9));
        setTimeout(() => socket.destroy(), 20);
      },
      '服务商连接已中断',
    ],
  ];
  for (const [fault, cause] of faults) {
    service.requests.length = 0;
    service.answer = fault;
    expect(await discover()).toMatchObject({
      source: 'fallback',
      fetchError: expect.stringContaining(cause),
    });
    expect(service.requests).toHaveLength(2);
    // The two earlier requests stay counted, so whether the count is odd, not its size, tells a
    // first try from a second.
    service.answer = (request, response) => {
      if (service.requests.length % 2 === 1) fault(request, response);
      else response.end(list);
    };
    expect(await discover()).toMatchObject({ source: 'remote' });
  }
});

test('the list comes through a proxy of each kind, also from a host that only the proxy knows', async () => {
  const certificate = makeCertificate();
  const secure = new AiService(certificate);
  const securePort = await secure.listen();
  // The login contains `@`, `:` and `/`, which have a meaning of their own in an address and would
  // break one if they weren't escaped.
  const options = {
    login: { username: 'user@home', password: 'p:ss/word' },
    names: { localhost: '127.0.0.1' },
  };
  const secureProxy = await startHttpsProxy(options);
  const proxies = [await startHttpProxy(options), secureProxy, await startSocksProxy(options)];
  // Kept before the spy is set, as the replacement has to call the real function and not itself.
  const connect = tls.connect;
  const trusted = [certificate.certificate, secureProxy.certificate];
  for (const one of [service, secure]) one.say(200, { data: [{ id: 'gpt-5.5' }] });
  try {
    // The service's own certificate isn't accepted yet, so the list can't be had. Only the
    // replacement of `tls.connect` below adds it.
    expect(await discover({ baseUrl: `https://localhost:${securePort}` })).toMatchObject({
      source: 'fallback',
    });
    vi.spyOn(tls, 'connect').mockImplementation(((settings: tls.ConnectionOptions, opened?: () => void) =>
      connect({ ...settings, ca: trusted }, opened)) as typeof connect);
    // The index is saved as the proxy's protocol, so the order of the array matters: 0 is HTTP, 1
    // is HTTPS and 2 is SOCKS.
    for (const [protocol, { host, port: proxyPort, targets }] of proxies.entries()) {
      const id = String(protocol);
      const saved = { name: id, host, port: proxyPort, protocol, user: 'user@home' };
      addProxy({ ...saved, pass: 'p:ss/word' }, id);
      for (const baseUrl of [`http://localhost:${port}`, `https://localhost:${securePort}`]) {
        expect(await discover({ baseUrl, proxyType: 1, proxyId: id })).toMatchObject({ source: 'remote' });
        // The proxy must have been asked for `localhost` by name, which shows that the name wasn't
        // looked up before it got there.
        expect(targets.pop()).toBe(new URL(baseUrl).host);
      }
      addProxy({ ...saved, pass: 'wrong-secret' }, id);
      const refused = await discover({ baseUrl: `http://localhost:${port}`, proxyType: 1, proxyId: id });
      expect(refused).toMatchObject({ fetchError: expect.stringContaining('url: http://localhost') });
      expect(JSON.stringify([refused, logged.map((spy) => spy.mock.calls)])).not.toContain('wrong-secret');
    }
  } finally {
    secure.close();
    await Promise.all(proxies.map((proxy) => proxy.close()));
  }
});
