import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AiAgentAdapter } from '../../../types/ai_provider';
import { getAgentAdapterForProvider } from '../templates';
import type { AgentProviderConfig, ProtocolAdapter } from './adapter';
import { AnthropicMessagesAdapter } from './anthropic_messages';
import { GeminiNativeAdapter } from './gemini_native';
import { OpenAiAdapter } from './openai_adapter';
import { OpenAiCompatibleAdapter } from './openai_compatible';
import { DeepSeekChatAdapter, KimiChatAdapter, QwenChatAdapter, ZhipuChatAdapter } from './vendor_chat';

const AGENT_ADAPTER_FACTORIES: Record<AiAgentAdapter, new (config: AgentProviderConfig) => ProtocolAdapter> =
  {
    openai_responses: OpenAiAdapter,
    anthropic_messages: AnthropicMessagesAdapter,
    gemini_native: GeminiNativeAdapter,
    deepseek_chat: DeepSeekChatAdapter,
    qwen_chat: QwenChatAdapter,
    kimi_chat: KimiChatAdapter,
    zhipu_chat: ZhipuChatAdapter,
    kvai_chat: OpenAiCompatibleAdapter,
  };

/** The vendor alone decides on the adapter: a gateway speaks like the vendor that it relays to. */
export function createAgentProtocolAdapter(config: AgentProviderConfig): ProtocolAdapter {
  const adapter = getAgentAdapterForProvider(config.vendor);
  if (!adapter) throw new Refusal(say('AI_NO_AGENT_ADAPTER', { vendor: config.vendor || say('UNKNOWN') }));
  return new AGENT_ADAPTER_FACTORIES[adapter](config);
}
