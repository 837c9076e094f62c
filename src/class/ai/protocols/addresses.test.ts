import { expect, test } from 'vitest';
import type { AiClient } from '../client';
import type { AgentProviderConfig, ProtocolAdapter } from './adapter';
import { AnthropicMessagesAdapter } from './anthropic_messages';
import { GeminiNativeAdapter } from './gemini_native';
import { OpenAiResponsesAdapter } from './openai_responses';

type Adapter = new (config: AgentProviderConfig) => ProtocolAdapter;

/** Where a streamed request would go, or the code of the refusal. */
async function addressOf(Adapter: Adapter, settings: Partial<AgentProviderConfig>): Promise<string> {
  let address = '';
  const stream = async ({ url }: { url: string }) => {
    address = url;
    throw new Error('Far enough.');
  };
  const adapter = new Adapter({
    ...{ name: 'Scripted', vendor: '', baseUrl: '', fullUrl: 0, chatCompletionsUrl: '', apiKey: 'key' },
    ...{ organization: '', project: '', extraHeaders: '', extraBody: '' },
    client: { stream } as unknown as AiClient,
    ...settings,
  });
  const refusal = await adapter
    .streamChat({ model: 'a b', messages: [] }, () => {})
    .catch((error) => error.code);
  return address || refusal;
}

const MODEL = 'a%20b:streamGenerateContent';
const CASES: [Adapter, Partial<AgentProviderConfig>, string][] = [
  [AnthropicMessagesAdapter, { baseUrl: 'https://x' }, 'https://x/v1/messages'],
  [AnthropicMessagesAdapter, { baseUrl: 'https://x/a/v1/?b=c' }, 'https://x/a/v1/messages?b=c'],
  [AnthropicMessagesAdapter, { chatCompletionsUrl: ' https://x/own ' }, 'https://x/own'],
  [AnthropicMessagesAdapter, { baseUrl: 'https://x', fullUrl: 1 }, 'missing_chat_url'],
  [AnthropicMessagesAdapter, { baseUrl: 'x' }, 'invalid_base_url'],
  [OpenAiResponsesAdapter, { baseUrl: 'https://x', fullUrl: 1 }, 'https://x/v1/responses'],
  [OpenAiResponsesAdapter, { chatCompletionsUrl: 'https://x/v4/chat/completions' }, 'https://x/v4/responses'],
  [GeminiNativeAdapter, { baseUrl: 'https://x/v1beta/' }, `https://x/v1beta/models/${MODEL}?alt=sse`],
  [GeminiNativeAdapter, { baseUrl: 'https://x/models', fullUrl: 1 }, `https://x/models/${MODEL}?alt=sse`],
  [GeminiNativeAdapter, { chatCompletionsUrl: 'https://x/y?b=c' }, `https://x/y/models/${MODEL}?b=c&alt=sse`],
  [
    GeminiNativeAdapter,
    { chatCompletionsUrl: 'https://x/{model}:generateContent?b' },
    `https://x/${MODEL}?alt=sse`,
  ],
  [GeminiNativeAdapter, { baseUrl: 'x' }, 'invalid_base_url'],
];

test('each protocol finds its address from what people enter', async () => {
  for (const [Adapter, settings, address] of CASES) {
    expect(await addressOf(Adapter, settings), JSON.stringify(settings)).toBe(address);
  }
});
