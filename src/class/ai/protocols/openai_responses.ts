/*
 * Replaces the address, the body and the reading of answers, and leaves headers, credentials,
 * sending and the naming of failures to the classes above. A stream and a whole answer have
 * separate readers, as in the chat adapter.
 */
import { resolveAiEndpoint } from '../endpoints';
import type { AiAdapterResult, AiStreamEvent } from './adapter';
import { requireHttp } from './addresses';
import { OpenAiCompatibleAdapter } from './openai_compatible';
import type { StreamedAnswer } from './posted_adapter';
import { ResponsesStream, readResponsesAnswer } from './responses_answer';
import { responsesBody } from './responses_request';

/** The Responses protocol. Its address lies beside the one for chat. */
export class OpenAiResponsesAdapter extends OpenAiCompatibleAdapter {
  protected override readonly protocol = 'responses';

  protected override urlFor(): string {
    // A chat address of spaces alone counts as none, and the base address is used.
    const field = this.config.chatCompletionsUrl.trim() ? 'chatCompletionsUrl' : 'baseUrl';
    return resolveAiEndpoint(requireHttp(this.config, field), 'responses');
  }

  /**
   * Takes its parameters from responsesBody, so the two can't drift apart.
   */
  protected override bodyFor(...asked: Parameters<typeof responsesBody>): Record<string, unknown> {
    return responsesBody(...asked);
  }

  protected override readAnswer(answer: unknown): AiAdapterResult {
    return readResponsesAnswer(answer);
  }

  protected override openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer {
    return new ResponsesStream(model, onEvent);
  }
}
