import { parseJson } from '../../parse_json';
import type { AiAnswer, AiRequestError } from '../client';
import type { AiAdapterRequest, AiAdapterResult, AiStreamEvent } from './adapter';
import { type AiAdapterError, configError } from './adapter_error';
import { endpointOf } from './addresses';
import { htmlAnswer, parseAnswerText } from './answer_text';
import { ChatStream, readChatAnswer } from './chat_answer';
import { dataOf, readEventStream } from './event_stream';
import { recordOf } from './messages';
import { type AiCall, PostedAdapter } from './posted_adapter';

const DONE = '[DONE]';
/** The stream broke off before it said anything. */
const SIGN_OF_EVENTS = /^(:|event:)/;

/** What its events have told so far. */
export interface StreamedAnswer {
  /** Tells whether this was the last event. */
  take(event: Record<string, unknown>): boolean;
  /** Fails when the answer isn't whole. `hasLastEvent`: the stream said itself that it was over. */
  result(hasLastEvent: boolean): AiAdapterResult;
}

/** Chat completions, which most services speak; vendors that say more in a request change its body. */
export class OpenAiCompatibleAdapter extends PostedAdapter {
  protected readonly protocol: string = 'chat_completions';

  protected urlFor(): string {
    return endpointOf(this.config, 'chat');
  }

  protected headersFor(_request: AiAdapterRequest, credential: string): Record<string, string> {
    const { organization, project } = this.config;
    return {
      authorization: `Bearer ${credential}`,
      ...(organization && { 'openai-organization': organization }),
      ...(project && { 'openai-project': project }),
    };
  }

  protected bodyFor(
    {
      model,
      messages,
      temperature,
      topP,
      maxOutputTokens,
      tools,
      toolChoice,
      responseFormat,
    }: AiAdapterRequest,
    isStream: boolean,
    extraBody: Record<string, unknown>,
  ): Record<string, unknown> {
    return {
      model,
      messages,
      stream: isStream,
      temperature,
      top_p: topP,
      max_tokens: maxOutputTokens || undefined,
      tools: tools?.length ? tools : undefined,
      tool_choice: toolChoice,
      response_format: responseFormat,
      ...extraBody,
    };
  }

  protected readAnswer(answer: unknown): AiAdapterResult {
    return readChatAnswer(answer);
  }

  protected openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer {
    return new ChatStream(model, onEvent);
  }

  protected readWhole(answer: unknown, { url }: AiCall): AiAdapterResult {
    return this.readAnswer(typeof answer === 'string' ? parseAnswerText(answer, url) : answer);
  }

  protected async readStream(
    { body }: AiAnswer,
    { request, url }: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult> {
    const stream = this.openStream(request.model, onEvent);
    let hasLastEvent = false;
    const take = (data: string) => {
      hasLastEvent = data === DONE;
      return hasLastEvent || stream.take(recordOf(parseAnswerText(data, url)));
    };
    const rest = await readEventStream(body, take);
    const last = rest && dataOf(rest.lastLine);
    // What came whole counts without its line feed too.
    if (last !== undefined && (last === DONE || parseJson(last))) take(last);
    const text = last === undefined ? rest?.plainText.trim() : '';
    if (!text || SIGN_OF_EVENTS.test(text)) return stream.result(hasLastEvent);
    // Some services answer in one piece although they are asked for events.
    const result = this.readAnswer(parseAnswerText(text, url));
    if (result.content) onEvent({ type: 'delta', content: result.content });
    return result;
  }

  protected override check({ headers }: AiAnswer, { url }: AiCall): void {
    const contentType = String(headers['content-type'] ?? '').toLowerCase();
    if (contentType.includes('text/html'))
      throw htmlAnswer({ url, contentType, reason: 'html_content_type' });
  }

  /** The key is for this address only, so nobody follows to another. */
  protected override nameRefusal(refusal: AiRequestError): AiAdapterError {
    const { status = 0, headers = {} } = refusal;
    if (status < 300 || status >= 400) return super.nameRefusal(refusal);
    const location = String(headers.location ?? '');
    const advice = location
      ? `请将服务商地址改为重定向后的地址：${location}`
      : '请检查服务商地址是否为大模型API地址';
    return configError('redirect', `API地址发生重定向，${advice}`, { location }, status);
  }
}
