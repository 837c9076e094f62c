/*
 * Tests the request builder and the stream reader of the Messages protocol directly, without a
 * service. `body` puts changes over one shared conversation, in which an assistant turn makes two
 * calls and both are answered, and most tests compare what `anthropicBody` makes of it. The last
 * test feeds events to an `AnthropicStream` by hand.
 */
import { expect, test } from 'vitest';
import type { AiAdapterRequest, AiMessage } from './adapter';
import { AnthropicStream } from './anthropic_answer';
import { anthropicBody } from './anthropic_request';

const call = {
  id: 'call-1',
  type: 'function',
  function: { name: 'inspect', arguments: '{"host":"甲"}' },
} as const;
const used = [
  { type: 'thinking', thinking: 'hm', signature: 's' },
  ...['call-1', 'call-2'].map((id) => ({
    type: 'tool_use',
    id,
    name: 'inspect',
    input: { host: '甲' },
  })),
];
const messages: AiMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'system', content: '' },
  { role: 'user', content: 'Look.' },
  {
    ...{ role: 'assistant', content: '', tool_calls: [call, { ...call, id: 'call-2' }] },
    providerState: { protocol: 'anthropic_messages', content: used },
  },
  { role: 'tool', content: '{"ok":true}', tool_call_id: 'call-1' },
  { role: 'tool', content: '{"ok":false}', tool_call_id: 'call-2' },
];
/**
 * Without its thinking block the turn begins with a `tool_use`, which makes `anthropicBody` leave
 * thinking out for a model with extended thinking.
 */
const thoughtless = messages.map((message) =>
  message.providerState
    ? { ...message, providerState: { protocol: 'anthropic_messages', content: used.slice(1) } }
    : message,
);
const body = (request: Partial<AiAdapterRequest>, extra = {}) =>
  anthropicBody({ model: 'claude-opus-5', messages, ...request }, true, extra);

test('a conversation becomes turns, each turn’s results in one, with marks for what the service is to remember', () => {
  const cache_control = { type: 'ephemeral' };
  const tool = { type: 'function', function: { name: 'inspect' } } as const;
  // The whole body is compared, so `temperature` and `topP` must not show up in it. The limit of
  // 32,000 is the default for a model outside the extended thinking list when the request names
  // none.
  expect(body({ tools: [tool], temperature: 0.7, topP: 0.9 })).toEqual({
    model: 'claude-opus-5',
    stream: true,
    max_tokens: 32_000,
    system: [{ type: 'text', text: 'Be brief.', cache_control }],
    thinking: { type: 'adaptive', display: 'summarized' },
    tools: [{ name: 'inspect', description: '', input_schema: { type: 'object', properties: {} } }],
    messages: [
      { role: 'user', content: [{ type: 'text', text: 'Look.', cache_control }] },
      { role: 'assistant', content: used },
      {
        role: 'user',
        content: [
          { type: 'tool_result', tool_use_id: 'call-1', content: '{"ok":true}' },
          { type: 'tool_result', tool_use_id: 'call-2', content: '{"ok":false}', cache_control },
        ],
      },
    ],
  });
});

test('what the model wrote goes back as it was, and nothing empty does', () => {
  const written = [
    { type: 'thinking', thinking: 'hm', signature: 's' },
    { type: 'text', text: 'Yes.' },
  ];
  const stateOf = (protocol: string, content: unknown) => ({ providerState: { protocol, content } });
  const say = (rest: object): AiMessage => ({ role: 'assistant', content: 'Yes.', ...rest });
  // The second turn's state belongs to another protocol, so its blocks are built from `content`.
  // The last one's empty list still counts as the model's own blocks and isn't replaced by
  // `content`. Like the turn without text, it is dropped, and two of four remain.
  const sent = body({
    messages: [
      say(stateOf('anthropic_messages', written)),
      say(stateOf('gemini_native', written)),
      say({ content: '' }),
      say(stateOf('anthropic_messages', [])),
    ],
  }).messages as { content: unknown }[];
  expect(sent.map(({ content }) => content)).toEqual([written, [{ type: 'text', text: 'Yes.' }]]);
  expect(sent[0]?.content).toBe(written);
});

// For extended thinking the budget is the smaller of the effort's tokens and the limit less 1024,
// but at least 1024. With a limit of 12,000 and high effort, the smaller of 16,384 and 10,976 is
// 10,976. A limit of 1500 is raised to 2048, which leaves 1024. One of 5000 from the extra body
// gives 3976, below the 8192 of medium effort.
test.each<[string, Partial<AiAdapterRequest>, Record<string, unknown>, Record<string, unknown>]>([
  ['the model’s own limit', { possibleOutputTokens: 128_000 }, {}, { max_tokens: 128_000 }],
  ['the person’s limit', { possibleOutputTokens: 128_000, maxOutputTokens: 900 }, {}, { max_tokens: 900 }],
  ['an effort', { reasoningEffort: 'xhigh' }, {}, { output_config: { effort: 'xhigh' } }],
  [
    'a model of the older way',
    { model: 'claude-opus-4-5', maxOutputTokens: 12_000, reasoningEffort: 'high' },
    { thinking: { type: 'disabled' } },
    { thinking: { type: 'enabled', budget_tokens: 10_976 }, output_config: { effort: 'high' } },
  ],
  [
    'one that knows no effort',
    { model: 'claude-sonnet-4-5', reasoningEffort: 'high' },
    {},
    { max_tokens: 16_384, thinking: { type: 'enabled', budget_tokens: 15_360 }, output_config: undefined },
  ],
  [
    'a limit too small to think',
    { model: 'claude-haiku-4-5', maxOutputTokens: 1500 },
    {},
    { max_tokens: 2048, thinking: { type: 'enabled', budget_tokens: 1024 } },
  ],
  [
    'a limit that was added by hand',
    { model: 'claude-haiku-4-5' },
    { max_tokens: 5000 },
    { max_tokens: 5000, thinking: { type: 'enabled', budget_tokens: 3976 } },
  ],
  [
    'a row of calls that began without a thought',
    { model: 'claude-haiku-4-5', messages: thoughtless },
    {},
    { thinking: undefined },
  ],
  [
    'a dated name',
    { model: 'claude-opus-4-5-20251101' },
    {},
    { thinking: { type: 'enabled', budget_tokens: 8192 } },
  ],
])('%s sets limit, thinking and effort', (_, request, extra, expected) => {
  const sent = body(request, extra);
  // Only the members named in the row are compared. A missing one reads as undefined, so
  // `thinking: undefined` demands that none is sent.
  expect(Object.fromEntries(Object.keys(expected).map((key) => [key, sent[key]]))).toEqual(expected);
});

test('a call keeps the arguments that came with its first event', () => {
  const stream = new AnthropicStream('m', () => {});
  const block = { type: 'tool_use', id: 'a', name: 'read_file', input: { path: '/etc/hosts' } };
  stream.take({ type: 'content_block_start', index: 0, content_block: block });
  // Without this event or a stop reason `result()` would throw. As no `input_json_delta` came, the
  // arguments are still empty and are filled from the block's `input`.
  stream.take({ type: 'message_stop' });
  const { toolCalls, providerState } = stream.result();
  expect(toolCalls[0]?.function.arguments).toBe('{"path":"/etc/hosts"}');
  expect(providerState?.content).toEqual([block]);
});
