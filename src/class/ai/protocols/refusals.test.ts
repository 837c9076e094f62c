import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ModelService } from '../../../../test/peers/model_service';
import { openScriptedProvider } from '../../../../test/peers/scripted_provider';
import type { AgentMessage } from '../../../types/agent_message';
import { AdapterLLMClient } from '../../agent/loop/model_client';
import type { AgentProviderConfig } from './adapter';
import { createAgentProtocolAdapter } from './agent_adapters';

let service: ModelService;
let config: AgentProviderConfig;
let close: () => Promise<void>;

beforeEach(async () => {
  ({ service, config, close } = await openScriptedProvider());
});
afterEach(() => close());

const tools = ['inspect', 'read_file'].map((name) => ({
  name,
  parameters: { type: 'object', properties: {} },
}));
const opening: AgentMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'system', content: 'You work on web-01.' },
  { role: 'user', content: 'What is known: nothing.' },
  { role: 'user', content: 'Look at the server.' },
];

/** One step as the agent does it: the answer and the results of its calls join the conversation. */
async function step(vendor: string, model: string, messages: AgentMessage[]) {
  const client = new AdapterLLMClient(createAgentProtocolAdapter({ ...config, vendor }));
  const answer = await client.complete({
    model,
    messages,
    tools,
    reasoningEffort: 'medium',
    temperature: 0.7,
  });
  const { content, reasoning, toolCalls, providerState } = answer;
  const turn: AgentMessage = {
    ...{ role: 'assistant', content },
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(reasoning && { reasoning }),
    ...(providerState !== undefined && { providerState }),
  };
  const results = toolCalls.map(
    ({ id }): AgentMessage => ({ role: 'tool', toolCallId: id, content: '{"ok":true}' }),
  );
  messages.push(turn, ...results);
  return answer;
}

/** The model makes calls without reasoning and arguments, with broken arguments, and two at once. */
async function work(vendor: string, model: string, messages: AgentMessage[]): Promise<void> {
  service.script.push(
    { toolCalls: [{ name: 'inspect', arguments: '' }] },
    { reasoning: 'Hm.', text: 'I look.', toolCalls: [{ name: 'inspect', arguments: '{"a":' }] },
    { reasoning: 'Both.', toolCalls: tools.map(({ name }) => ({ name, arguments: { path: '/etc' } })) },
  );
  for (let steps = 0; steps < 3; steps += 1) await step(vendor, model, messages);
}

test.each<[vendor: string, model: string, lacks?: 'responses']>([
  ['deepseek', 'deepseek-v4-pro'],
  ['moonshot', 'kimi-k3'],
  ['alibaba', 'qwen3.8-max'],
  ['zhipu', 'glm-5.3'],
  ['openai', 'gpt-6-luna'],
  ['anthropic', 'claude-opus-5-5'],
  ['anthropic', 'claude-haiku-4-5-20251001'],
  ['anthropic', 'anthropic/claude-sonnet-4.5'],
  ['google', 'gemini-3.6-flash'],
  ['google', 'gemini-2.5-pro'],
  ['openai', 'google/gemini-3-pro', 'responses'],
  ['openai', 'deepseek-ai/deepseek-v4-flash', 'responses'],
  ['openai', 'gemma-4', 'responses'],
])('%s takes every question of a task from %s', async (vendor, model, lacks) => {
  if (lacks) service.lacks.push(lacks);
  const messages = [...opening];
  await work(vendor, model, messages);
  // If the conversation is too long, the reasoning and the state of its turns are the first to go.
  const shortened = messages.map(({ providerState: _, reasoning: _reasoning, ...message }) => message);
  service.script.push({ text: 'Done.' }, { text: 'Done.' }, { text: 'Done.' });
  await step(vendor, model, [...shortened]);
  await step(vendor, model, [...messages.slice(0, 6), ...shortened.slice(6)]);
  // A task that another service has begun goes on with this one.
  for (const [other, first] of [
    ['google', 'gemini-3.6-flash'],
    ['anthropic', 'claude-opus-5-5'],
    ['deepseek', 'deepseek-v4-pro'],
  ] as const) {
    const begun = [...opening];
    service.script.length = 0;
    await work(other, first, begun);
    service.script.push({ text: 'Done.' });
    const { content } = await step(vendor, model, begun);
    expect(content).toBe('Done.');
    // What the tools have said is still there.
    expect(JSON.stringify(service.questions.at(-1)?.body).split('ok').length).toBeGreaterThan(4);
  }
  expect(service.refusals).toEqual([]);
});

test('a server that lacks the newer protocol is asked in the older one, and once only', async () => {
  service.lacks.push('responses');
  for (const baseUrl of [config.baseUrl, `${config.baseUrl}/v1`, `${config.baseUrl}/v1/chat/completions`]) {
    config.baseUrl = baseUrl;
    service.questions.length = 0;
    await work('openai', 'qwen3.8-local', [...opening]);
    expect(service.questions.map(({ protocol }) => protocol)).toEqual(['responses', 'chat', 'chat', 'chat']);
  }
  service.lacks.length = 0;
  config.baseUrl += '?other';
  const error = { message: 'The model `x` does not exist', type: 'NotFoundError' };
  service.script.push({ status: 404, body: { error } });
  service.questions.length = 0;
  await expect(step('openai', 'x', [...opening])).rejects.toMatchObject({ data: { status: 404 } });
  expect(service.questions).toHaveLength(1);
});

test('what a service doesn’t know is left out after its first refusal', async () => {
  const cases: [vendor: string, model: string, refused: string][] = [
    ['anthropic', 'claude-3-5-sonnet-latest', 'max_tokens'],
    ['openai', 'gpt-4.1', 'include'],
    ['moonshot', 'mistral-large', 'stream_options'],
  ];
  for (const [vendor, model, refused] of cases) {
    service.questions.length = 0;
    const messages = [...opening];
    await work(vendor, model, messages);
    expect(service.questions).toHaveLength(4);
    const sent = service.questions.map(({ body }) => body);
    expect(sent[0]).toHaveProperty(refused);
    expect(sent[1]?.[refused]).not.toEqual(sent[0]?.[refused]);
  }
  // If a request is wrong in itself, the first refusal tells why.
  const body = (message: string) => ({ status: 400, body: { error: { message } } });
  service.script.push(body('wrong'), body('wrong in another way'));
  await expect(step('zhipu', 'glm-5', [...opening])).rejects.toThrow('"wrong"');
  service.questions.length = 0;
  service.script.push(body('prompt is too long: 208310 tokens > 200000 maximum'));
  await expect(step('zhipu', 'glm-5', [...opening])).rejects.toThrow('too long');
  expect(service.questions).toHaveLength(1);
});
