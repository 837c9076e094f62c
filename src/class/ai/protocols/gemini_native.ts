/*
 * Speaks Gemini's own protocol: makes the address, the key's header and the body of a request, and
 * leaves the answer to `readGeminiAnswer` or, if it is streamed, to a `GeminiStream`. Only the
 * address tells whether to stream; the body is the same either way.
 */
import { say } from '../../../common/say';
import { changePath } from '../endpoints';
import type { AiAdapterRequest, AiStreamEvent } from './adapter';
import { requireHttp } from './addresses';
import { GeminiStream, readGeminiAnswer } from './gemini_answer';
import { geminiBody } from './gemini_request';
import { PostedAdapter, type StreamedAnswer } from './posted_adapter';

const OPERATION = /:(generateContent|streamGenerateContent)(\?.*)?$/i;

export class GeminiNativeAdapter extends PostedAdapter {
  protected readonly protocol = 'gemini_native';
  protected readonly endpoint = {
    vendor: 'Google',
    name: 'Gemini',
    example: 'https://api.example.com/v1beta',
  };
  protected readonly readAnswer = readGeminiAnswer;

  /** The address names the model, and whether its answer is streamed. */
  protected urlFor({ model }: AiAdapterRequest, isStream: boolean): string {
    // Once encoded, a name with a slash stays one segment of the path, and has no `$` that
    // `replace` would take for a pattern.
    const url = this.addressOf(
      encodeURIComponent(model),
      isStream ? ':streamGenerateContent' : ':generateContent',
    );
    if (!isStream) return url;
    // The given address may bring a query of its own, which `alt=sse` then has to join with `&`.
    return `${url}${url.includes('?') ? '&' : '?'}alt=sse`;
  }

  private addressOf(model: string, operation: string): string {
    // `chatCompletionsUrl` goes before `baseUrl`, but counts as empty if it holds only spaces.
    const field = this.config.chatCompletionsUrl.trim() ? 'chatCompletionsUrl' : 'baseUrl';
    const given = requireHttp(this.config, field, say('AI_GEMINI_NO_HTTP'));
    const url = given.replace('{model}', model);
    // Whatever follows the operation in the given address was meant for that operation.
    if (OPERATION.test(url)) return url.replace(OPERATION, operation);
    // The paths `/v1beta` and `/v1beta/models` both lead to
    // `/v1beta/models/gemini-2.5-pro:generateContent`.
    return changePath(url, (path) => `${path.replace(/\/models$/i, '')}/models/${model}${operation}`);
  }

  protected headersFor(_request: AiAdapterRequest, key: string): Record<string, string> {
    return { 'x-goog-api-key': key };
  }

  protected bodyFor(
    request: AiAdapterRequest,
    _isStream: boolean,
    extraBody: Record<string, unknown>,
  ): Record<string, unknown> {
    return geminiBody(request, extraBody);
  }

  protected openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer {
    return new GeminiStream(model, onEvent);
  }
}
