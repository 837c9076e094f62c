/*
 * Pins down the token estimate, the division of the window and the way a full conversation is
 * shortened. The expected figures follow from the constants of the estimate and the reserves, so
 * changing one of those changes them. One manager serves all tests: what one request passes on to
 * the next is the `shortened` value, which the caller gives back.
 */
import { expect, test } from 'vitest';
import type { ShortenedContext } from '../../../types/agent_checkpoint';
import type { AgentMessage } from '../../../types/agent_message';
import { AgentContextManager, estimateMessagesTokens, estimateTextTokens } from './context_window';

const manager = new AgentContextManager();
const opening: AgentMessage[] = [
  { role: 'system', content: 'system policy' },
  { role: 'user', content: 'inspect the host' },
];
/**
 * A call and its result, joined by `id`. Reasoning and provider state are there because a turn
 * that stays a turn must keep them.
 */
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
  // Five ASCII characters are 125 hundredths, so 2 tokens. A lone second half has no first half
  // before it and counts as a character, so ten make 7.
  for (const [text, tokens] of cases) expect(estimateTextTokens(text), text).toBe(tokens);
  expect(estimateMessagesTokens([])).toBe(2);
  // Each message is 4 for its text and 4 overhead, and the request adds 2: 8 + 8 + 2.
  expect(estimateMessagesTokens(opening)).toBe(18);
});

test('what is kept free follows the window and the output limit', () => {
  // The last 1 taken off is the empty tool list, `[]`, at two characters. Limits of 0 count as
  // unknown. With a window of 32,768, the output limit of 128,000 is capped at 35%, which is
  // 11,468.
  const cases: [number, number, Record<string, number>][] = [
    [
      0,
      0,
      { contextWindow: 128_000, outputReserveTokens: 4096, inputBudgetTokens: 128_000 - 4096 - 6400 - 1 },
    ],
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
    expect(prepared).toMatchObject({ messages: opening, figures: { ...figures, compactedMessages: 0 } });
  }
});

/**
 * 11,200 characters, or 2800 tokens. The limits below leave 14,687 for input, so five turns fit
 * and the sixth makes the manager shorten.
 */
const log = 'diagnostic-line\n'.repeat(700);
const limits = { contextWindow: 16_000, maxOutputTokens: 512 };

test('a full window is emptied to half at once, and what is left of the beginning stays as it is', () => {
  const messages = [...opening];
  const kept: AgentMessage[][] = [];
  let shortened: ShortenedContext | undefined;
  for (let step = 1; step <= 20; step += 1) {
    messages.push(...turn(`call-${step}`, log));
    const prepared = manager.prepare(messages, [], limits, shortened);
    const { estimatedInputTokens, inputBudgetTokens } = prepared.figures;
    expect(estimatedInputTokens).toBe(estimateMessagesTokens(prepared.messages));
    expect(estimatedInputTokens).toBeLessThanOrEqual(inputBudgetTokens);
    // Without this, the next request would start from the full list again and be cut at another
    // place.
    shortened = prepared.shortened;
    kept.push(prepared.messages);
  }
  // Keeps the steps whose request begins with the whole request before it. The first has none
  // before it and passes. At most six of the twenty may rewrite the beginning.
  const goesOn = kept.filter((sent, at) => {
    const before = kept[at - 1] ?? [];
    return JSON.stringify(sent.slice(0, before.length)) === JSON.stringify(before);
  });
  expect(goesOn.length).toBeGreaterThanOrEqual(14);
  // `prepare` works on copies, so the caller's list still has all 20 turns.
  expect(messages).toHaveLength(2 + 40);
});

test('an old turn goes as text, one that is still a turn as the service wrote it', () => {
  const messages = [...opening, ...Array.from({ length: 9 }, (_, at) => turn(`call-${at}`, log)).flat()];
  // The budget is 8987, and half of it 4493. The two latest results alone need 5608, so cutting
  // older ones isn't enough and turns must become text.
  const { messages: sent } = manager.prepare(messages, [], { ...limits, contextWindow: 10_000 });
  const [told, ...rest] = sent.slice(2);
  expect(told).toEqual({ role: 'user', content: expect.stringContaining('"tool":"log_tail"') });
  expect(told?.content).toContain('diagnostic-line');
  expect(rest.length).toBeGreaterThanOrEqual(4);
  // `toContain` compares by identity here, so even an equal copy of a turn would fail.
  for (const message of rest.filter(({ role }) => role === 'assistant')) expect(messages).toContain(message);
  const answered = rest.flatMap(({ toolCallId }) => toolCallId ?? []);
  // Each result that is left still has its call, and in the same order.
  expect(answered).toEqual(rest.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)));
});

test('what can’t be shortened is refused with the figures', () => {
  const short = { contextWindow: 2048, maxOutputTokens: 512 };
  const long: AgentMessage = { role: 'user', content: '中'.repeat(20_000) };
  // 20,000 characters at 0.7 are 14,000, plus 4 and 2. Available are 2048 - 512 - 256 - 1.
  expect(() => manager.prepare([long], [], short)).toThrow(
    '对话超过了此模型能读的长度：约 14006 tokens，可用 1279 tokens。请新建对话',
  );
  const tool = { name: 'long', description: 'x'.repeat(10_000), parameters: {} };
  // The tools are weighed before the messages, so this refusal comes however short the
  // conversation is.
  expect(() => manager.prepare(opening, [tool], short)).toThrow(
    /Agent 的工具约需 25\d\d tokens，而窗口只有 2048 tokens/,
  );
});
