/*
 * Gives `PostedAdapter` the address, headers, body and readers of the Messages protocol. A whole
 * answer goes to `readAnthropicAnswer`; a streamed one is gathered by an `AnthropicStream`, which
 * ends in the same reader.
 */
import type { AiAdapterRequest, AiStreamEvent } from './adapter';
import { endpointOf } from './addresses';
import { AnthropicStream, readAnthropicAnswer } from './anthropic_answer';
import { anthropicBody, isInterleaving } from './anthropic_request';
import { PostedAdapter, type StreamedAnswer } from './posted_adapter';

export class AnthropicMessagesAdapter extends PostedAdapter {
  protected readonly protocol = 'anthropic_messages';
  protected readonly endpoint = {
    vendor: 'Anthropic',
    name: 'Messages',
    example: 'https://api.example.com/v1/messages',
  };
  protected readonly bodyFor = anthropicBody;
  protected readonly readAnswer = readAnthropicAnswer;

  protected urlFor(): string {
    return endpointOf(this.config, 'messages');
  }

  /**
   * Spreading false adds nothing, so a model outside the interleaving list, such as
   * claude-haiku-4-5, is asked without the beta header.
   */
  protected headersFor({ model }: AiAdapterRequest, key: string): Record<string, string> {
    return {
      'x-api-key': key,
      'anthropic-version': '2023-06-01',
      ...(isInterleaving(model) && {
        'anthropic-beta': 'interleaved-thinking-2025-05-14',
      }),
    };
  }

  protected openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer {
    return new AnthropicStream(model, onEvent);
  }
}
