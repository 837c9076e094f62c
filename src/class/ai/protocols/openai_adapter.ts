import type { AgentProviderConfig, AiAdapterRequest, AiStreamEvent, ProtocolAdapter } from './adapter';
import { AiAdapterError } from './adapter_error';
import { OpenAiCompatibleAdapter } from './openai_compatible';
import { OpenAiResponsesAdapter } from './openai_responses';

/** The addresses of servers without the newer protocol, as long as the program runs. */
const WITHOUT_RESPONSES = new Set<string>();
const NO_SUCH_ADDRESS = [404, 405, 501];

/**
 * Speaks the newer of two protocols if the server knows it: many gateways and servers of one's own have only
 * the older one.
 */
export class OpenAiAdapter implements ProtocolAdapter {
  private readonly newer: ProtocolAdapter;
  private readonly older: ProtocolAdapter;
  private readonly address: string;

  constructor(config: AgentProviderConfig) {
    this.newer = new OpenAiResponsesAdapter(config);
    this.older = new OpenAiCompatibleAdapter(config);
    this.address = config.chatCompletionsUrl.trim() || config.baseUrl.trim();
  }

  chat(request: AiAdapterRequest, signal?: AbortSignal) {
    return this.ask((adapter) => adapter.chat(request, signal));
  }

  streamChat(request: AiAdapterRequest, onEvent: (event: AiStreamEvent) => void, signal?: AbortSignal) {
    return this.ask((adapter) => adapter.streamChat(request, onEvent, signal));
  }

  private async ask<Result>(question: (adapter: ProtocolAdapter) => Promise<Result>): Promise<Result> {
    if (WITHOUT_RESPONSES.has(this.address)) return question(this.older);
    try {
      return await question(this.newer);
    } catch (error) {
      if (!lacksAddress(error)) throw error;
      const result = await question(this.older);
      WITHOUT_RESPONSES.add(this.address);
      return result;
    }
  }
}

/** Whether the server lacks the address. If it lacks the model, it refuses with the same status. */
function lacksAddress(error: unknown): boolean {
  if (!(error instanceof AiAdapterError)) return false;
  const { status, code, providerMessage = '' } = error.data;
  return NO_SUCH_ADDRESS.includes(status) && !/model/i.test(`${code} ${providerMessage}`);
}
