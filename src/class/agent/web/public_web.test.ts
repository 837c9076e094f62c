import type { LookupAddress } from 'node:dns';
import type { RequestListener } from 'node:http';
import type { LookupFunction } from 'node:net';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { gzipSync } from 'node:zlib';
import { buildConnector } from 'undici';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AiService } from '../../../../test/peers/ai_service';
import { AgentKnowledgeRouter } from './knowledge_router';
import { PublicPages } from './public_page';
import { PublicWebKnowledgeProvider } from './public_web';

/** What names lead to, one answer after the other; the last one stays. */
const NAMES: Record<string, string[][]> = {
  'example.com': [['93.184.216.34']],
  'www.bing.com': [['93.184.216.35', '2606:4700::1111']],
  'half.example.com': [['93.184.216.34', '10.0.0.1']],
  'inside.example.com': [['64:ff9b::a00:1']],
  'turns.example.com': [['93.184.216.34'], ['127.0.0.1']],
  'nowhere.example.com': [[]],
};

let web: AiService;
let provider: PublicWebKnowledgeProvider;
/** Gives up on a page soon. */
let hasty: PublicPages;
/** The addresses that were connected to. */
let reached: string[];
const never = new AbortController().signal;

beforeEach(async () => {
  web = new AiService();
  reached = [];
  const port = String(await web.listen());
  const names = structuredClone(NAMES);
  const resolve = (host: string, _: unknown, done: (error: null, found: LookupAddress[]) => void) => {
    const answers = names[host] ?? [];
    const addresses = (answers.length > 1 ? answers.shift() : answers[0]) ?? [];
    done(
      null,
      addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 })),
    );
  };
  /** Connects to this test's own server, once the real lookup has chosen an address. */
  const connector = ({ lookup }: { lookup: LookupFunction }): buildConnector.connector => {
    const connect = buildConnector({
      lookup: (host, options, done) =>
        lookup(host, { ...options, all: true }, (error, found) => {
          if (error || !Array.isArray(found)) return done(error, '', 0);
          reached.push(...found.map(({ address }) => address));
          done(null, [{ address: '127.0.0.1', family: 4 }]);
        }),
    });
    return (options, callback) => connect({ ...options, protocol: 'http:', port }, callback);
  };
  hasty = new PublicPages(resolve, connector, 300);
  provider = new PublicWebKnowledgeProvider(new PublicPages(resolve, connector));
});
afterEach(() => web.close());

const page =
  (body: string | Buffer, headers = {}): RequestListener =>
  (_, response) =>
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', ...headers }).end(body);

test('a page gives its own words, however it is sent', async () => {
  const html = `<!doctype html><title> 端口\u00a0 表 </title><script>no()</script>
    <body>menu<article><h1>Ports</h1><table><tr><td>22</td><td>33</td></tr></table><style>no</style></article>`;
  web.answer = page(gzipSync(html), { 'content-encoding': 'gzip' });
  expect(await provider.fetch('https://example.com/a#b', never)).toEqual({
    url: 'https://example.com/a',
    title: '端口 表',
    contentType: 'text/html',
    text: 'Ports\n22 33',
    fetchedAt: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  expect(web.requests[0]?.headers).toMatchObject({
    host: 'example.com',
    connection: 'close',
    'user-agent': expect.stringMatching(/^kv-term-agent\/3\.0 \(\+https:.*\)$/),
  });
  // "中文" as older pages write it.
  const old = Buffer.concat([
    Buffer.from('<meta charset="gb2312"><body>'),
    Buffer.from([0xd6, 0xd0, 0xce, 0xc4]),
  ]);
  web.answer = page(old, { 'content-type': 'text/html' });
  expect(await provider.fetch('http://example.com/', never)).toMatchObject({
    title: 'http://example.com/',
    text: '中文',
  });
  web.answer = page('{"a":  1}', { 'content-type': 'application/json' });
  expect(await provider.fetch('http://example.com/', never)).toMatchObject({ text: '{"a": 1}' });
});

test('nothing but the public web is ever reached', async () => {
  const closed = '网页主机解析到非公网地址';
  for (const host of ['half', 'inside', 'nowhere']) {
    await expect(provider.fetch(`http://${host}.example.com`, never), host).rejects.toThrow(closed);
  }
  expect(web.requests).toHaveLength(0);
  const moves: [string, string][] = [
    ['http://169.254.169.254/latest/meta-data', '网页 URL 不允许访问非公网地址'],
    ['//inside.example.com/', closed],
    ['file:///etc/passwd', '网页 URL 只允许 HTTP 或 HTTPS'],
    ['', '网页重定向缺少目标地址'],
    ['/again', '网页重定向次数超过限制'],
  ];
  for (const [location, message] of moves) {
    web.say(302, '', location ? { location } : {});
    await expect(provider.fetch('http://example.com', never), location).rejects.toThrow(message);
  }
  expect(web.requests).toHaveLength(4 + 4);
  // The name leads elsewhere from the second request on.
  web.say(302, '', { location: '/next' });
  await expect(provider.fetch('http://turns.example.com', never)).rejects.toThrow(closed);
  expect(new Set(reached)).toEqual(new Set(['93.184.216.34']));
});

test('what is no page, too long or too slow fails', async () => {
  const fetched = () => provider.fetch('http://example.com', never);
  web.answer = page('', { 'content-type': 'image/png' });
  await expect(fetched()).rejects.toThrow('网页内容类型不受支持：image/png');
  web.say(200, '');
  await expect(fetched()).rejects.toThrow('网页内容类型不受支持：unknown');
  web.say(404, '');
  await expect(fetched()).rejects.toThrow('404');
  web.answer = page(gzipSync('x'.repeat(1024 * 1024 + 1)), { 'content-encoding': 'gzip' });
  await expect(fetched()).rejects.toThrow('网页内容过长');
  const stop = new AbortController();
  web.answer = (_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).write('<p>');
    stop.abort();
  };
  await expect(provider.fetch('http://example.com', stop.signal)).rejects.toMatchObject({
    name: 'AbortError',
  });
});

test('a page that never ends is given up, whatever the garbage collector takes', async () => {
  setFlagsFromString('--expose_gc');
  const collect = runInNewContext('gc');
  web.answer = (_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).write('<p>');
    collect();
  };
  await expect(hasty.get('http://example.com', never)).rejects.toThrow('网页响应超时');
});

test('a search gives where its hits lead, as far as that is wanted', async () => {
  const counted = (url: string) => `https://www.bing.com/ck/a?u=a1${Buffer.from(url).toString('base64url')}`;
  const hit = (link: string) =>
    `<li class="b_algo"><h2><a href="${link.replace('&', '&amp;')}">A <b>hit</b></a></h2>
     <div class="b_caption"><p>About\tit</p></div></li>`;
  const links = [
    counted('https://docs.example.com/a'),
    'https://www.bing.com/ck/a?u=b2xx',
    counted('http://10.0.0.1/'),
    '/relative',
    'https://example.com/b#c',
    'https://badexample.com/',
    'https://example.com/d',
  ];
  web.answer = page(`<ol>${links.map(hit).join('')}</ol>`);
  const router = new AgentKnowledgeRouter([provider]);
  const caller = { platformCapabilities: ['knowledge.web.search'], signal: never } as const;
  const request = { query: '端口 22', allowedDomains: ['example.com'], recencyDays: 7, maxResults: 2 };
  expect(await router.search(caller, request)).toEqual([
    { title: 'A hit', url: 'https://docs.example.com/a', snippet: 'About it', source: 'docs.example.com' },
    { title: 'A hit', url: 'https://example.com/b', snippet: 'About it', source: 'example.com' },
  ]);
  const asked = new URL(web.requests[0]?.url ?? '', 'https://www.bing.com');
  expect([...asked.searchParams]).toEqual([
    ['q', '端口 22'],
    ['filters', 'ex1:"ez2"'],
  ]);
  await expect(router.fetch(caller, 'https://example.com')).rejects.toThrow(
    'Agent Run 未启用平台能力：knowledge.web.fetch',
  );
  await expect(new AgentKnowledgeRouter().search(caller, request)).rejects.toThrow(
    '没有可执行 knowledge.web.search 的知识提供器',
  );
});
