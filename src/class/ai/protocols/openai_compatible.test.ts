/*
 * Sends requests through the adapter to a scripted service and checks both ends: what arrived
 * there, and what result, events or error came back. Each test gets a new service with a config
 * that points to it. Answers are put into service.script before asking, and service.questions and
 * service.requests are read afterwards. Most tests go through ask, which streams; whole answers
 * are asked for with chat directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ModelService, ScriptedAnswer } from '../../../../test/peers/model_service';
import { openScriptedProvider } from '../../../../test/peers/scripted_provider';
import type { AgentProviderConfig, AiAdapterRequest, AiMessage, AiStreamEvent } from './adapter';
import { OpenAiCompatibleAdapter } from './openai_compatible';

/**
 * Set only once a test begins. The tables of test.each are built earlier, so their rows can't use
 * these and give only the settings that differ.
 */
let service: ModelService;
let config: AgentProviderConfig;
let close: () => Promise<void>;

beforeEach(async () => {
  ({ service, config, close } = await openScriptedProvider());
});
afterEach(() => close());

/**
 * The second question of the first test expects these messages unchanged, so a change here shows
 * there as well.
 */
const request: AiAdapterRequest = { model: 'm', messages: [{ role: 'user', content: 'Hi' }] };

/**
 * Lays the settings over the config and the rest over the request. When the stream fails, the
 * promise rejects and the events heard until then are lost.
 */
async function ask(settings: Partial<AgentProviderConfig> = {}, more: Partial<AiAdapterRequest> = {}) {
  const events: AiStreamEvent[] = [];
  const adapter = new OpenAiCompatibleAdapter({ ...config, ...settings });
  const result = await adapter.streamChat({ ...request, ...more }, (event) => events.push(event));
  return { result, events };
}

/**
 * The status is 200 unless told otherwise, so an error in such a body has to be found by reading
 * it.
 */
const page = (body: unknown, headers = {}, status = 200): ScriptedAnswer => ({ status, headers, body });
/**
 * One event with the blank line that ends it. What is in more stands beside the delta, where the
 * protocol has its finish_reason.
 */
const piece = (delta: object, more = {}) => `data: ${JSON.stringify({ choices: [{ delta, ...more }] })}\n\n`;

// Covers the body by default and then with a person's additions. Both bodies are compared whole,
// so a member too many fails as well.
test('a request says what was asked, and what a person adds holds over it', async () => {
  const messages: AiMessage[] = [
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'Look.' },
    { role: 'assistant', content: 'I do.', reasoning_content: 'hm', providerState: { protocol: 'x' } },
    { role: 'system', content: 'Be kind.' },
    { role: 'user', content: 'Again.' },
    { role: 'user', content: 'Now.' },
  ];
  const tools = [{ type: 'function', function: { name: 'inspect' } }] as const;
  await ask({}, { messages, tools: [...tools], temperature: 0, topP: 1, maxOutputTokens: 900 });
  expect(service.questions[0]).toMatchObject({
    path: '/v1/chat/completions',
    headers: { authorization: 'Bearer key', 'content-type': 'application/json' },
  });
  const counted = { stream: true, stream_options: { include_usage: true } };
  // Both system texts move to the front as one, and the two neighbouring user messages become one
  // with a blank line between them. The reasoning and the saved state of the answer don't go out.
  const sent = [
    { role: 'system', content: 'Be brief.\nBe kind.' },
    { role: 'user', content: 'Look.' },
    { role: 'assistant', content: 'I do.' },
    { role: 'user', content: 'Again.\n\nNow.' },
  ];
  // A temperature of 0 is a real setting and must be sent, while a limit of 0 tokens, as in the
  // second question, counts as none.
  const settings = { temperature: 0, top_p: 1, max_tokens: 900 };
  expect(service.questions[0]?.body).toEqual({ model: 'm', messages: sent, tools, ...counted, ...settings });

  // The spaces around the address go and its query stays. The added Authorization replaces the
  // adapter's own although its case differs, and the number 1 is sent as text.
  await ask(
    {
      chatCompletionsUrl: ` ${config.baseUrl}/mine/chat/completions?a=b `,
      extraHeaders: '{"Authorization":"Mine","X-Number":1}',
      extraBody: '{"max_tokens":100,"stream_options":{"include_usage":false}}',
      organization: 'org',
    },
    { tools: [], maxOutputTokens: 0, reasoningEffort: 'high' },
  );
  expect(service.questions[1]).toMatchObject({
    path: '/mine/chat/completions?a=b',
    headers: { authorization: 'Mine', 'x-number': '1', 'openai-organization': 'org' },
  });
  const { messages: said } = request;
  const added = { max_tokens: 100, stream_options: { include_usage: false } };
  // The empty list of tools and the reasoning effort leave no trace. The added stream_options
  // replace the adapter's own as a whole.
  expect(service.questions[1]?.body).toEqual({ model: 'm', messages: said, stream: true, ...added });
});

// The address fails in urlFor, the rest while the request is written. Errors without a code and
// with status 0 were plain ones that nameFailure wrapped. '[]' is valid JSON but no object,
// whereas '{' already fails in the parser, whose message names JSON.
test.each<[settings: Partial<AgentProviderConfig>, error: object]>([
  [{ baseUrl: 'ftp://x' }, { code: 'invalid_base_url', raw: { baseUrl: 'ftp://x' } }],
  [{ chatCompletionsUrl: 'x' }, { code: 'invalid_base_url', raw: { chatCompletionsUrl: 'x' } }],
  [{ fullUrl: 1 }, { code: 'missing_chat_url', type: 'config_error' }],
  [{ apiKey: '' }, { code: 'missing_api_key', status: 401 }],
  [
    { apiKey: '', accessTokenResolver: async () => '' },
    { code: 'account_not_signed_in', status: 401 },
  ],
  [{ extraHeaders: '[]' }, { code: '', status: 0, message: '附加设置必须是 JSON 对象' }],
  [{ extraBody: '{' }, { code: '', status: 0, message: expect.stringContaining('JSON') }],
])('%o is refused before anything is sent', async (settings, error) => {
  await expect(ask(settings)).rejects.toMatchObject({ data: error });
  expect(service.requests).toEqual([]);
});

// The resolver learns from its argument whether the last token was refused. Only status 401 leads
// to a second try, and only if there is a resolver.
test('an account’s token is renewed once, a key never', async () => {
  const accessTokenResolver = vi.fn(async (isRefused = false) => (isRefused ? 'new' : 'old'));
  const account = { apiKey: '', accessTokenResolver };
  // With [401] the old token is refused and the new one finds no scripted refusal, so the answer
  // succeeds. With [401, 401] both are refused, and no third request follows.
  const cases: [settings: Partial<AgentProviderConfig>, statuses: number[], tokens: string[]][] = [
    [account, [401], ['old', 'new']],
    [account, [401, 401], ['old', 'new']],
    [account, [403], ['old']],
    [{}, [401], ['key']],
  ];
  for (const [settings, statuses, tokens] of cases) {
    service.script.push(...statuses.map((status) => page({ error: 'no' }, {}, status)));
    // All cases share one service, so the questions of the case before would otherwise count as
    // well.
    service.questions.length = 0;
    const asked = ask(settings);
    // Fewer refusals than tokens means that the last request got through. Otherwise the last
    // status must reach the caller.
    if (statuses.length < tokens.length) await asked;
    else await expect(asked).rejects.toMatchObject({ data: { status: statuses.at(-1) } });
    expect(service.questions.map(({ headers }) => headers.authorization)).toEqual(
      tokens.map((token) => `Bearer ${token}`),
    );
  }
});

// Most rows have status 200, so only content type, body or finish_reason gives the failure away.
// The first is refused by its header, in whatever case, before its body is read. Comments that
// merely keep a connection alive count as a stream that broke off, not as broken JSON.
test.each<[string, ScriptedAnswer, object]>([
  [
    'a page',
    page('{}', { 'content-type': 'Text/HTML; charset=utf-8' }),
    { code: 'invalid_api_endpoint', status: 502, raw: { reason: 'html_content_type' } },
  ],
  [
    'a page that says it is none',
    page(`<!DOCTYPE html>${'x'.repeat(400)}`),
    {
      code: 'invalid_api_endpoint',
      raw: { reason: 'html_body', preview: expect.stringMatching(/^.{300}$/) },
    },
  ],
  ['a page as an event', page('data: <html lang="en">\n'), { code: 'invalid_api_endpoint' }],
  ['no JSON', page('upstream error'), { code: 'invalid_api_response', status: 502, type: 'provider_error' }],
  [
    'a redirect',
    page('', { location: 'https://elsewhere/' }, 301),
    { code: 'redirect', status: 301, message: expect.stringMatching(/：https:\/\/elsewhere\/$/) },
  ],
  [
    'a redirect to nowhere',
    page('', {}, 302),
    { code: 'redirect', message: expect.stringContaining('请检查') },
  ],
  [
    'an error in place of events',
    page({ error: { message: '忙', code: 'busy' } }),
    { code: 'busy', message: '忙' },
  ],
  ['signs of life only', page(': waiting\n\n: waiting\n\n'), { code: 'incomplete_stream' }],
  ['nothing', page(''), { code: 'incomplete_stream', type: 'network_error' }],
  [
    'a service that broke down',
    page(piece({ content: 'x' }, { finish_reason: 'network_error' })),
    { code: 'incomplete_stream' },
  ],
  [
    'what was withheld',
    page(piece({ content: 'x' }, { finish_reason: 'content_filter' })),
    { code: 'incomplete_response' },
  ],
])('%s is no answer', async (_, answer, error) => {
  service.script.push(answer);
  await expect(ask()).rejects.toMatchObject({ data: error });
  // None of these is a refusal that a plainer request could cure, so nothing is sent again, and
  // the redirect isn't followed.
  expect(service.requests).toHaveLength(1);
});

test('services end their streams in their own ways, or send none', async () => {
  const whole = {
    ...{ id: '1', model: 'own', usage: { prompt_tokens: 1, completion_tokens: 2, total_tokens: 3 } },
    choices: [{ message: { content: '好', tool_calls: null }, finish_reason: 'stop' }],
  };
  // In order: an empty event and an end without [DONE]; [DONE] without a line feed; a last event
  // without one; text after [DONE], which must not be heard; and one piece of JSON instead of
  // events.
  const cases: [body: unknown, content: string][] = [
    [`data:\n\n${piece({ content: '好' }, { finish_reason: 'stop' })}`, '好'],
    [`${piece({ content: '好' })}data: [DONE]`, '好'],
    [piece({ content: '好' }, { finish_reason: 'stop' }).trim(), '好'],
    [`${piece({ content: '好' })}data: [DONE]\n\n${piece({ content: 'late' })}`, '好'],
    [whole, '好'],
  ];
  for (const [body, content] of cases) {
    service.script.push(page(body));
    const { result, events } = await ask();
    expect(result.content).toBe(content);
    // Exactly one delta must come before the end, even for the answer in one piece, where
    // readStream sends it itself.
    expect(events).toEqual([
      { type: 'delta', content },
      { type: 'done', result },
    ]);
  }
  service.script.push(page(whole));
  const answer = await new OpenAiCompatibleAdapter(config).chat(request);
  expect(answer).toMatchObject({ model: 'own', content: '好', toolCalls: [], usage: { totalTokens: 3 } });
  expect(service.questions.at(-1)?.body.stream).toBe(false);
});

test('pieces of calls find theirs by place, and open one without a place', async () => {
  // Still a valid index of an array, so a list filled up to this place would need billions of
  // entries.
  const far = 4_294_967_290;
  const call = (fields: object, called: object) => ({ tool_calls: [{ ...fields, function: called }] });
  // The first call grows from '{"a"' and ':1}' to '{"a":1}'. The name 'two' comes twice and must
  // not become 'twotwo'. The third call has an id but no place and opens a new one; the last piece
  // has neither and continues it.
  service.script.push(
    page(
      [
        piece(call({ index: 0, id: 'a' }, { name: 'one', arguments: '{"a"' })),
        piece(call({ index: far, id: 'b' }, { name: 'two', arguments: '{' })),
        piece(call({ index: 0 }, { arguments: ':1}' })),
        piece(call({ index: far }, { name: 'two', arguments: '}' })),
        piece(call({ id: 'c' }, { name: 'three', arguments: '{' })),
        piece(call({}, { arguments: '}' }), { finish_reason: 'tool_calls' }),
      ].join(''),
    ),
  );
  const { result } = await ask();
  expect(result.toolCalls.map(({ id, function: called }) => [id, called.name, called.arguments])).toEqual([
    ['a', 'one', '{"a":1}'],
    ['b', 'two', '{}'],
    ['c', 'three', '{}'],
  ]);
});
