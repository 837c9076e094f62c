import { afterAll, beforeAll, expect, test } from 'vitest';
import { openScriptedProvider } from '../../../../test/peers/scripted_provider';
import type { AiAdapterRequest } from './adapter';
import { createAgentProtocolAdapter } from './agent_adapters';

let provider: Awaited<ReturnType<typeof openScriptedProvider>>;
beforeAll(async () => {
  provider = await openScriptedProvider();
});
afterAll(() => provider.close());

type Case = [
  vendor: string,
  model: string,
  request: Partial<AiAdapterRequest>,
  fields: object,
  extraBody?: string,
];

const effort = (reasoningEffort: string) => ({ reasoningEffort });
const enabled = { type: 'enabled' };
const kept = { type: 'enabled', keep: 'all' };

test.each<Case>([
  ['deepseek', 'deepseek-flash', effort('minimal'), { thinking: enabled, reasoning_effort: 'low' }],
  ['deepseek', 'deepseek-flash', effort('xhigh'), { thinking: enabled, reasoning_effort: 'high' }],
  ['deepseek', 'anything', effort('ultra'), { thinking: enabled, reasoning_effort: 'max' }],
  [
    'alibaba',
    'qwen3.7-max',
    effort('high'),
    { enable_thinking: true, thinking_budget: 16_384, preserve_thinking: true },
  ],
  ['alibaba', 'qwen3.6-flash', {}, { enable_thinking: true, thinking_budget: 8192 }],
  ['alibaba', 'qwen3.6-flash-2026-04-02', {}, { enable_thinking: true, thinking_budget: 8192 }],
  ['alibaba', 'qwen3.9-flash', effort('high'), {}],
  [
    'moonshot',
    'kimi-k3',
    { maxOutputTokens: 1200, ...effort('xhigh') },
    { max_completion_tokens: 1200, reasoning_effort: 'max' },
  ],
  ['moonshot', 'kimi-k3', effort('low'), { reasoning_effort: 'low' }],
  [
    'moonshot',
    'kimi-k2.6',
    { maxOutputTokens: 1200, ...effort('medium') },
    { max_tokens: 1200, thinking: kept },
  ],
  ['moonshot', 'kimi-k2.5', effort('medium'), { thinking: enabled }],
  ['moonshot', 'kimi-k2', effort('medium'), {}],
  [
    'zhipu',
    'glm-5.3',
    effort('max'),
    { thinking: enabled, reasoning_effort: 'max' },
    '{"thinking":{"type":"disabled"}}',
  ],
  ['zhipu', 'glm-5.1', effort('high'), { thinking: enabled }, '{"top_p":0.5}'],
  ['kvai', 'any', effort('high'), { temperature: 0.7, top_p: 0.9 }],
  ['openai', 'gpt-6-luna', effort('none'), { reasoning: { effort: 'none' } }],
])(
  '%s is told in its own words how %s is to think: %j',
  async (vendor, model, request, fields, extraBody = '') => {
    const adapter = createAgentProtocolAdapter({ ...provider.config, vendor, extraBody });
    const messages = [{ role: 'user', content: 'Hello' } as const];
    await adapter.streamChat({ model, messages, temperature: 0.7, topP: 0.9, ...request }, () => {});
    const {
      model: _model,
      messages: _messages,
      input: _input,
      stream: _stream,
      stream_options: _counts,
      store: _store,
      include: _include,
      ...rest
    } = provider.service.questions.at(-1)?.body ?? {};
    expect(rest).toEqual(fields);
  },
);

test('the vendor alone chooses the protocol', async () => {
  for (const [vendor, protocol] of [
    ['openai', 'responses'],
    ['anthropic', 'anthropic'],
    ['google', 'gemini'],
  ] as const) {
    const adapter = createAgentProtocolAdapter({ ...provider.config, vendor });
    await adapter.streamChat({ model: 'any', messages: [{ role: 'user', content: 'Hello' }] }, () => {});
    expect(provider.service.questions.at(-1)?.protocol).toBe(protocol);
  }
  const error = (vendor: string) => `Agent 不支持 AI 服务商 ${vendor}`;
  expect(() => createAgentProtocolAdapter({ ...provider.config, vendor: 'unknown' })).toThrow(
    error('unknown'),
  );
  expect(() => createAgentProtocolAdapter({ ...provider.config, vendor: '' })).toThrow(error('未知'));
});
