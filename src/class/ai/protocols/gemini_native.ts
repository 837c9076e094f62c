import type { AiAnswer } from '../client';
import { changePath } from '../endpoints';
import type { AiAdapterRequest, AiAdapterResult, AiStreamEvent } from './adapter';
import { requireHttp } from './addresses';
import { GeminiAnswer } from './gemini_answer';
import { geminiBody } from './gemini_request';
import { recordOf, textOf } from './messages';
import { type AiCall, PostedAdapter, readEvents } from './posted_adapter';

const OPERATION = /:(generateContent|streamGenerateContent)(\?.*)?$/i;

export class GeminiNativeAdapter extends PostedAdapter {
  protected readonly protocol = 'gemini_native';

  /** The address names the model, and whether its answer is streamed. */
  protected urlFor({ model }: AiAdapterRequest, isStream: boolean): string {
    const url = this.addressOf(
      encodeURIComponent(model),
      isStream ? ':streamGenerateContent' : ':generateContent',
    );
    if (!isStream) return url;
    return `${url}${url.includes('?') ? '&' : '?'}alt=sse`;
  }

  private addressOf(model: string, operation: string): string {
    const field = this.config.chatCompletionsUrl.trim() ? 'chatCompletionsUrl' : 'baseUrl';
    const given = requireHttp(this.config, field, 'Gemini API 地址必须以 http:// 或 https:// 开头');
    const url = given.replace('{model}', model);
    // What follows another operation was meant for that one.
    if (OPERATION.test(url)) return url.replace(OPERATION, operation);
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

  protected readWhole(answer: unknown, { request }: AiCall): AiAdapterResult {
    const whole = new GeminiAnswer();
    whole.take(answer);
    return whole.result(textOf(recordOf(answer).modelVersion) || request.model, answer);
  }

  protected async readStream(
    { body }: AiAnswer,
    { request }: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult> {
    const answer = new GeminiAnswer(onEvent);
    await readEvents(body, (piece) => {
      answer.take(piece);
      return false;
    });
    return answer.result(request.model, null);
  }
}
