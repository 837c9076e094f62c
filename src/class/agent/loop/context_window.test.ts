import { expect, test } from 'vitest';
import type { AgentMessage } from '../../../types/agent_message';
import { AgentContextManager, estimateMessagesTokens, estimateTextTokens } from './context_window';

const manager = new AgentContextManager();
const opening: AgentMessage[] = [
  { role: 'system', content: 'system policy' },
  { role: 'user', content: 'inspect the host' },
];
const turn = (id: string, content: string): AgentMessage[] => [
  {
    role: 'assistant',
    content: '',
    reasoning: 'I look',
    toolCalls: [{ id, name: 'log_tail', arguments: '{}' }],
    providerState: { protocol: 'anthropic_messages', content: [] },
  },
  { role: 'tool', content, toolCallId: id },
];

test('tokens are estimated by character, each text rounded up by itself', () => {
  const cases: [string | undefined, number][] = [
    [undefined, 0],
    ['abcd', 1],
    ['abcde', 2],
    ['中文', 2],
    // Ten times 0.7 is a little more than 7 in fractions.
    ['中'.repeat(10), 7],
    ['😀', 1],
    ['😀'.repeat(10), 7],
    ['\ude00'.repeat(10), 7],
  ];
  for (const [text, tokens] of cases) expect(estimateTextTokens(text), text).toBe(tokens);
  expect(estimateMessagesTokens([])).toBe(2);
  expect(estimateMessagesTokens(opening)).toBe(18);
});

test('what is kept free follows the window and the output limit', () => {
  const cases: [number, number, Record<string, number>][] = [
    [0, 0, { contextWindow: 32768, outputReserveTokens: 4096, inputBudgetTokens: 32768 - 4096 - 1638 - 1 }],
    [8192, 1024, { outputReserveTokens: 1024, inputBudgetTokens: 8192 - 1024 - 409 - 1 }],
    [32768, 128_000, { outputReserveTokens: 11468 }],
    [
      1_050_000,
      128_000,
      { outputReserveTokens: 128_000, inputBudgetTokens: 1_050_000 - 128_000 - 52_500 - 1 },
    ],
  ];
  for (const [contextWindow, maxOutputTokens, figures] of cases) {
    const prepared = manager.prepare(opening, [], { contextWindow, maxOutputTokens });
    expect(prepared).toMatchObject({ ...figures, messages: opening, compactedMessages: 0 });
  }
});

test('a long conversation loses its old results first, and never a message', () => {
  const log = 'diagnostic-line\n'.repeat(700);
  const short = '{"state":"active"}';
  const messages = [
    ...opening,
    ...turn('call-1', log),
    ...turn('call-2', short),
    ...turn('call-3', log),
    ...turn('call-4', log),
    ...turn('call-5', log),
  ];
  const before = structuredClone(messages);
  const prepare = (contextWindow: number) =>
    manager.prepare(messages, [], { contextWindow, maxOutputTokens: 512 });
  const resultsOf = (all: AgentMessage[]) => all.filter(({ role }) => role === 'tool');

  const slightly = prepare(11_000);
  const [first] = resultsOf(slightly.messages);
  expect(first?.content).toBe(`${log.slice(0, 760)}\n...[context compacted]...\n${log.slice(-240)}`);
  expect(slightly).toMatchObject({ compactedMessages: 1 });
  expect(slightly.messages.slice(4)).toEqual(messages.slice(4));

  const strongly = prepare(4096);
  expect(strongly.estimatedInputTokens).toBe(estimateMessagesTokens(strongly.messages));
  expect(strongly.estimatedInputTokens).toBeLessThanOrEqual(strongly.inputBudgetTokens);
  const omitted = (toolCallId: string) =>
    JSON.stringify({
      compacted: true,
      toolCallId,
      note: 'Tool output omitted from this model request due to context limits.',
    });
  expect(resultsOf(strongly.messages).map(({ content, toolCallId }) => [toolCallId, content])).toEqual([
    ['call-1', omitted('call-1')],
    ['call-2', short],
    ['call-3', omitted('call-3')],
    ['call-4', omitted('call-4')],
    ['call-5', log],
  ]);
  expect(strongly.messages.map(({ role }) => role)).toEqual(messages.map(({ role }) => role));
  const { reasoning: _reasoning, providerState: _state, ...old } = messages[2] as AgentMessage;
  expect(strongly.messages[2]).toEqual(old);
  expect(strongly.messages.at(-2)).toEqual(messages.at(-2));
  expect(strongly.compactedMessages).toBe(7);
  expect(messages).toEqual(before);
});

test('what can’t be shortened is refused with the figures', () => {
  const limits = { contextWindow: 2048, maxOutputTokens: 512 };
  const long: AgentMessage = { role: 'user', content: '中'.repeat(20_000) };
  expect(() => manager.prepare([long], [], limits)).toThrow(
    'Agent 上下文超过模型输入预算：预计 14006 tokens，可用 1279 tokens',
  );
  const tool = { name: 'long', description: 'x'.repeat(10_000), parameters: {} };
  expect(() => manager.prepare(opening, [tool], limits)).toThrow(
    /^Agent 工具定义超过模型上下文预算：工具约 25\d\d tokens，上下文窗口 2048 tokens$/,
  );
});
