import type { AiAnswer } from '../client';
import type { AiAdapterRequest, AiAdapterResult, AiStreamEvent } from './adapter';
import { endpointOf } from './addresses';
import { AnthropicStream, readAnthropicAnswer } from './anthropic_answer';
import { ANTHROPIC_INTERLEAVED_THINKING_MODELS, anthropicBody } from './anthropic_request';
import { type AiCall, PostedAdapter, readEvents } from './posted_adapter';

export class AnthropicMessagesAdapter extends PostedAdapter {
  protected readonly protocol = 'anthropic_messages';
  protected readonly bodyFor = anthropicBody;

  protected urlFor(): string {
    return endpointOf(this.config, 'messages');
  }

  protected headersFor({ model }: AiAdapterRequest, key: string): Record<string, string> {
    return {
      'x-api-key': key,
      'anthropic-version': '2023-06-01',
      ...(ANTHROPIC_INTERLEAVED_THINKING_MODELS.includes(model) && {
        'anthropic-beta': 'interleaved-thinking-2025-05-14',
      }),
    };
  }

  protected readWhole(answer: unknown, { request }: AiCall): AiAdapterResult {
    return readAnthropicAnswer(answer, request.model);
  }

  protected async readStream(
    { body }: AiAnswer,
    { request }: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult> {
    const stream = new AnthropicStream(request.model, onEvent);
    await readEvents(body, (event) => stream.take(event));
    return stream.result();
  }
}
