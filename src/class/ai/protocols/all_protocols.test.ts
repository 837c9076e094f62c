/*
 * Puts four protocol adapters through the same tests against a scripted provider, so that they
 * must agree on results, events and errors. A test first queues answers on `service.script`, then
 * asks through an adapter. `doTask` plays a task of two requests on one adapter, and
 * `expectTaskDone` compares its results with the events heard on the way. The other tests queue
 * broken, refused or slow answers and look at the rejection, or at the retries of
 * `AdapterLLMClient`.
 */
import tls from 'node:tls';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ModelAnswer, ModelService, ScriptedAnswer } from '../../../../test/peers/model_service';
import { startHttpProxy, startHttpsProxy, startSocksProxy } from '../../../../test/peers/proxies';
import { openScriptedProvider } from '../../../../test/peers/scripted_provider';
import { AdapterLLMClient } from '../../agent/loop/model_client';
import { addProxy } from '../../proxy/saved_proxies';
import { AiClient } from '../client';
import type {
  AgentProviderConfig,
  AiAdapterResult,
  AiMessage,
  AiStreamEvent,
  ProtocolAdapter,
} from './adapter';
import { AnthropicMessagesAdapter } from './anthropic_messages';
import { GeminiNativeAdapter } from './gemini_native';
import { OpenAiCompatibleAdapter } from './openai_compatible';
import { OpenAiResponsesAdapter } from './openai_responses';

const ADAPTERS: [protocol: string, adapter: new (config: AgentProviderConfig) => ProtocolAdapter][] = [
  ['chat completions', OpenAiCompatibleAdapter],
  ['responses', OpenAiResponsesAdapter],
  ['anthropic messages', AnthropicMessagesAdapter],
  ['gemini', GeminiNativeAdapter],
];

const tools = ['inspect_host', 'read_file'].map(
  (name) => ({ type: 'function', function: { name } }) as const,
);

/**
 * Set anew before each test, so they can be read only while a test runs, not while the file loads.
 */
let service: ModelService;
let config: AgentProviderConfig;
let close: () => Promise<void>;

beforeEach(async () => {
  ({ service, config, close } = await openScriptedProvider());
});
afterEach(() => close());

const question: AiMessage = { role: 'user', content: '看看这台服务器' };

/** Asks a question, hands the tools' results over, and notes every event. */
async function doTask(adapter: ProtocolAdapter, delivery: ModelAnswer) {
  const usage = { input: 120, output: 34 };
  // `delivery` comes after the defaults and can replace them, but the tool calls come after it and
  // stay fixed. `expectTaskDone` relies on these exact values.
  service.script.push(
    {
      ...{ reasoning: '先看主机，再看文件 🤔', text: '好的，我来看看：é', usage, ...delivery },
      toolCalls: [
        { name: 'inspect_host', arguments: { 主机: '甲 😀' } },
        { name: 'read_file', arguments: { path: '/etc/hosts' } },
      ],
    },
    { text: '一切正常。', ...delivery },
  );
  const events: AiStreamEvent[] = [];
  const ask = (messages: AiMessage[]) =>
    adapter.streamChat({ model: 'm', messages, tools }, (event) => events.push(event));
  const first = await ask([question]);
  // The model's turn goes back with its `providerState`. The Anthropic adapter, for one, sends the
  // blocks in it instead of building new ones from `content`.
  const turn: AiMessage = {
    ...{ role: 'assistant', content: first.content, tool_calls: first.toolCalls },
    providerState: first.providerState,
  };
  const results = first.toolCalls.map(
    ({ id }): AiMessage => ({ role: 'tool', tool_call_id: id, content: '{"ok":true}' }),
  );
  return { first, second: await ask([question, turn, ...results]), events };
}

function expectTaskDone({ first, second, events }: Awaited<ReturnType<typeof doTask>>): void {
  expect(first).toMatchObject({
    content: '好的，我来看看：é',
    reasoning: '先看主机，再看文件 🤔',
    usage: { promptTokens: 120, completionTokens: 34, totalTokens: 154 },
  });
  const calls = first.toolCalls.map(({ function: { name, arguments: text } }) => [name, JSON.parse(text)]);
  expect(calls).toEqual([
    ['inspect_host', { 主机: '甲 😀' }],
    ['read_file', { path: '/etc/hosts' }],
  ]);
  expect(new Set(first.toolCalls.map(({ id }) => id)).size).toBe(2);
  expect(second).toMatchObject({ content: '一切正常。', toolCalls: [] });
  expect(service.questions.at(-1)).toMatchObject({
    from: 'tool',
    text: expect.stringContaining('{"ok":true}'),
  });

  // Positions of the `done` events, which must be exactly two. They cut the list into one stretch
  // for each answer. The second stretch begins with the first `done` itself, which adds nothing to
  // the joined text.
  const ends = events.flatMap((event, at) => (event.type === 'done' ? at : []));
  expect(ends.map((at) => events[at])).toEqual([
    { type: 'done', result: first },
    { type: 'done', result: second },
  ]);
  const heard = (result: AiAdapterResult, from: number, to: number) => {
    const pieces = events.slice(from, to);
    expect(pieces.map((event) => (event.type === 'delta' ? event.content : '')).join('')).toBe(
      result.content,
    );
    const thoughts = pieces.map((event) => (event.type === 'reasoning_delta' ? event.reasoning : ''));
    expect(thoughts.join('')).toBe(result.reasoning);
    for (const [index, call] of result.toolCalls.entries()) {
      // Such an event carries the call as far as it has come, not just the new piece, so the last
      // one for an index must equal the finished call.
      const last = pieces.findLast(
        (event) => event.type === 'tool_call_delta' && event.toolCall.index === index,
      );
      expect(last).toEqual({ type: 'tool_call_delta', toolCall: { ...call, index } });
    }
  };
  heard(first, 0, ends[0] ?? 0);
  heard(second, ends[0] ?? 0, ends[1] ?? 0);
}

test.each(ADAPTERS)(
  '%s: a task with two tool calls arrives whole, in pieces of any size',
  async (_, Adapter) => {
    // A Chinese character takes three bytes in UTF-8 and an emoji four, so pieces of one or two
    // bytes cut through each of them. `undefined` leaves the piece size out of the script.
    for (const pieceBytes of [1, 2, 3, 7, undefined]) {
      expectTaskDone(await doTask(new Adapter(config), pieceBytes ? { pieceBytes } : {}));
    }
    expectTaskDone(await doTask(new Adapter(config), { packing: 'gzip', pieceBytes: 7 }));
  },
);

test('a task goes through a proxy of each kind', async () => {
  const secure = await startHttpsProxy();
  // Taken before the spy is set, since the mock calls it; calling `tls.connect` there would lead
  // back into the mock.
  const connect = tls.connect;
  vi.spyOn(tls, 'connect').mockImplementation(((settings: tls.ConnectionOptions, opened?: () => void) =>
    connect({ ...settings, ca: secure.certificate }, opened)) as typeof connect);
  const proxies = [await startHttpProxy(), secure, await startSocksProxy()];
  // The position in `proxies` serves as the protocol's number: 0 for HTTP, 1 for HTTPS, 2 for
  // SOCKS. Another order of the array would save a proxy under the wrong kind.
  for (const [protocol, { host, port, targets, close }] of proxies.entries()) {
    const proxyId = `proxy-${protocol}`;
    addProxy({ name: 'p', host, port, protocol, user: '', pass: '' }, proxyId);
    const client = new AiClient({ source: 'relay', vendor: 'openai', proxyType: 1, proxyId });
    for (const [, Adapter] of ADAPTERS) {
      expectTaskDone(await doTask(new Adapter({ ...config, client }), { pieceBytes: 7 }));
    }
    // A direct connection would pass the task's checks too, but leave the proxy's `targets` empty.
    expect(new Set(targets)).toEqual(new Set([new URL(config.baseUrl).host]));
    await client.close();
    await close();
  }
  vi.restoreAllMocks();
});

/**
 * The text alone takes 3000 bytes in UTF-8, so an answer that breaks off after about 1500 is
 * certain to lack a part of it.
 */
const long = { text: '中'.repeat(1000), eventCharacters: 1000 };
const endless = '再说一遍，'.repeat(500_000);

test.each(ADAPTERS)('%s: half an answer is none', async (_, Adapter) => {
  const limited = { message: '慢一点', code: 'rate_limit_exceeded', type: 'rate_limit_error' };
  // The ending decides the code: an answer stopped by a limit is an `incomplete_response`, one
  // without an ending an `incomplete_stream`, even if it holds no text at all. An error told
  // inside the stream keeps its own message, code and type.
  const cases: [answer: ModelAnswer, error: object][] = [
    [
      { text: '半', ending: 'limit' },
      { code: 'incomplete_response', type: 'provider_error' },
    ],
    [
      { text: '半', ending: 'missing' },
      { code: 'incomplete_stream', type: 'network_error' },
    ],
    [{ ending: 'missing' }, { code: 'incomplete_stream', type: 'network_error' }],
    [{ text: '半', ending: limited }, limited],
    // The answer breaks off in the middle of a character, at least for one of these lengths, whatever the
    // protocol's own words take up.
    ...[1500, 1501, 1502].map((breakAfter): [ModelAnswer, object] => [
      { ...long, breakAfter },
      { code: 'econnreset', type: 'network_error' },
    ]),
    // Answers of a model that goes round in circles.
    ...[
      { text: endless },
      { reasoning: endless, text: '终于' },
      { toolCalls: [{ name: 'read_file', arguments: { path: endless } }] },
    ].map((answer): [ModelAnswer, object] => [
      { ...answer, eventCharacters: 10_000 },
      { message: '服务商返回的内容过长' },
    ]),
  ];
  for (const [answer, error] of cases) {
    service.script.push(answer);
    const events: AiStreamEvent[] = [];
    const asked = new Adapter(config).streamChat({ model: 'm', messages: [question] }, (event) =>
      events.push(event),
    );
    await expect(asked).rejects.toMatchObject({ data: error });
    expect(events.filter(({ type }) => type === 'done')).toEqual([]);
  }
});

test.each(ADAPTERS)(
  '%s: an error in place of an answer is one, and never tells the key',
  async (_, Adapter) => {
    const error = { message: 'wrong key sk-1234', code: 'wrong_key' };
    const busy = { code: 500, msg: '忙' };
    // These come with status 200, so the failure must be found in the body, as plain JSON or as an
    // event of a stream. `busy` counts as an error only when it is the whole body; as an event it
    // just leaves the stream incomplete.
    const cases: [body: unknown, failure: object][] = [
      [{ error }, { code: 'wrong_key', message: 'wrong key ****' }],
      [`data: ${JSON.stringify({ error })}\n\n`, { code: 'wrong_key', message: 'wrong key ****' }],
      [busy, { status: 500, message: '忙' }],
      [`data: ${JSON.stringify(busy)}\n\ndata: [DONE]\n\n`, { code: 'incomplete_stream' }],
    ];
    const adapter = new Adapter({ ...config, apiKey: 'sk-1234' });
    for (const [body, failure] of cases) {
      service.script.push({ status: 200, body });
      const asked = adapter.streamChat({ model: 'm', messages: [question] }, () => {});
      await expect(asked).rejects.toMatchObject({ data: failure });
    }
  },
);

test.each(ADAPTERS)('%s: a stop ends an answer at once', async (_, Adapter) => {
  const stop = new AbortController();
  const events: AiStreamEvent[] = [];
  service.script.push({
    text: '一二三四五六七八九十',
    eventCharacters: 1,
    pieceBytes: 700,
    pauseMs: 100_000,
  });
  const asked = new Adapter(config).streamChat(
    { model: 'm', messages: [question] },
    (event) => {
      events.push(event);
      // The first event fires the stop, long before a pause of 100,000 ms could run out. Calling
      // `abort()` again for a later event does nothing.
      stop.abort();
    },
    stop.signal,
  );
  await expect(asked).rejects.toMatchObject({ cause: { name: 'AbortError' } });
  expect(events.filter(({ type }) => type === 'done')).toEqual([]);
});

test.each(ADAPTERS)(
  '%s: what passes is waited for, and half an answer asked for again',
  async (_, Adapter) => {
    const waits: number[] = [];
    // The third argument takes the place of the real waiting: it notes the delay and resolves at
    // once.
    const client = new AdapterLLMClient(new Adapter(config), {}, async (delayMs) => void waits.push(delayMs));
    const busy = { status: 429, headers: { 'retry-after': '3' }, body: { error: { message: 'Slow down' } } };
    // The first row fits the larger of the header's 3 seconds and a delay that doubles from 1000:
    // 1000 and 2000 give way to 3000, then 4000 and 8000 win. Without the header, in the last row,
    // the first delay is the plain 1000.
    const cases: [failures: ScriptedAnswer[], waits: number[]][] = [
      [
        [busy, busy, busy, busy],
        [3000, 3000, 4000, 8000],
      ],
      [
        [
          { ...long, breakAfter: 1500 },
          { text: '半', ending: 'missing' },
        ],
        [250, 750],
      ],
      [[{ ending: { message: 'Slow down', code: 'rate_limit_exceeded' } }], [1000]],
    ];
    for (const [failures, expected] of cases) {
      service.script.push(...failures, { text: '好' });
      // One client and one service go through all rows, so what the last row left is wiped.
      // `waits` is emptied in place because the client's wait function holds on to this very
      // array.
      waits.length = 0;
      client.hasAnswered = false;
      service.questions.length = 0;
      expect(await client.complete({ model: 'm', messages: [question] })).toMatchObject({ content: '好' });
      expect(service.questions).toHaveLength(failures.length + 1);
      expect(waits).toEqual(expected);
    }
  },
);
