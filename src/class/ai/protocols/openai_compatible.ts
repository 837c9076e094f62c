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

  protected readWhole(answer: unknown, { url }: AiCall): AiAdapterResult {
    return readChatAnswer(typeof answer === 'string' ? parseAnswerText(answer, url) : answer);
  }

  protected async readStream(
    answer: AiAnswer,
    call: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult> {
    const stream = new ChatStream(call.request.model, onEvent);
    const end = await this.readEvents(answer, call, (piece) => {
      stream.take(piece);
      return false;
    });
    return end.whole === undefined ? stream.result(end.isDone) : this.readAtOnce(end.whole, call, onEvent);
  }

  /**
   * Reads until `take` has its last event, or to the end. Some services send no events although they are asked
   * to: their whole answer is given back.
   */
  protected async readEvents(
    { body }: AiAnswer,
    { url }: AiCall,
    take: (event: Record<string, unknown>) => boolean,
  ): Promise<{ isDone: boolean; whole?: unknown }> {
    let isDone = false;
    const takeData = (data: string) => {
      isDone = data === DONE;
      return isDone || take(recordOf(parseAnswerText(data, url)));
    };
    const rest = await readEventStream(body, takeData);
    const last = rest && dataOf(rest.lastLine);
    // What came whole counts without its line feed too.
    if (last !== undefined && (last === DONE || parseJson(last))) takeData(last);
    const text = last === undefined ? rest?.plainText.trim() : '';
    return text && !SIGN_OF_EVENTS.test(text) ? { isDone, whole: parseAnswerText(text, url) } : { isDone };
  }

  /** An answer in one piece, for which events were expected. */
  protected readAtOnce(
    whole: unknown,
    call: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): AiAdapterResult {
    const result = this.readWhole(whole, call);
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
