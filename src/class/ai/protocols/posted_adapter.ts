import { common } from '../../../common/common';
import { messageOf } from '../../../common/errors';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { type AiAnswer, type AiRequest, AiRequestError, readText } from '../client';
import { normalizeAiError, safeProviderUrl } from '../provider_error';
import type {
  AgentProviderConfig,
  AiAdapterRequest,
  AiAdapterResult,
  AiStreamEvent,
  ProtocolAdapter,
} from './adapter';
import { AiAdapterError, configError } from './adapter_error';
import { dataOf, readEventStream } from './event_stream';
import { recordOf } from './messages';

/** One request on its way. */
export interface AiCall {
  request: AiAdapterRequest;
  isStream: boolean;
  signal: AbortSignal | undefined;
  url: string;
}

/** What every protocol does alike: one request goes out, its answer is read, and what went wrong gets a name. */
export abstract class PostedAdapter implements ProtocolAdapter {
  /** For the log. */
  protected abstract readonly protocol: string;

  constructor(protected readonly config: AgentProviderConfig) {}

  protected abstract urlFor(request: AiAdapterRequest, isStream: boolean): string;
  protected abstract headersFor(request: AiAdapterRequest, credential: string): Record<string, string>;
  /** `extraBody` is what the person has added; most of it holds over what the protocol says itself. */
  protected abstract bodyFor(
    request: AiAdapterRequest,
    isStream: boolean,
    extraBody: Record<string, unknown>,
  ): Record<string, unknown>;
  protected abstract readWhole(answer: unknown, call: AiCall): AiAdapterResult;
  protected abstract readStream(
    answer: AiAnswer,
    call: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult>;

  /** Refuses an answer that can't be the service's, before any of it is read. */
  protected check(_answer: AiAnswer, _call: AiCall): void {}

  protected nameRefusal(refusal: AiRequestError): AiAdapterError {
    return new AiAdapterError(normalizeAiError(refusal), { cause: refusal });
  }

  chat(request: AiAdapterRequest, signal?: AbortSignal): Promise<AiAdapterResult> {
    return this.run(request, false, signal, async (answer, call) => {
      const text = await readText(answer.body);
      return this.readWhole(parseJson(text) ?? text, call);
    });
  }

  streamChat(
    request: AiAdapterRequest,
    onEvent: (event: AiStreamEvent) => void,
    signal?: AbortSignal,
  ): Promise<AiAdapterResult> {
    return this.run(request, true, signal, async (answer, call) => {
      const result = await this.readStream(answer, call, onEvent);
      onEvent({ type: 'done', result });
      return result;
    });
  }

  private async run(
    request: AiAdapterRequest,
    isStream: boolean,
    signal: AbortSignal | undefined,
    read: (answer: AiAnswer, call: AiCall) => Promise<AiAdapterResult>,
  ): Promise<AiAdapterResult> {
    const call: AiCall = { request, isStream, signal, url: '' };
    const post = async (isRefused: boolean) =>
      this.config.client.stream(await this.write(call, isRefused), (answer) => {
        this.check(answer, call);
        return read(answer, call);
      });
    try {
      call.url = this.urlFor(request, isStream);
      this.log('log', 'request', call);
      return await post(false).catch((error) => {
        // An account's token may have run out; a key stays what it is.
        const mayHelp = this.config.accessTokenResolver && error instanceof AiRequestError;
        if (mayHelp && error.status === 401) return post(true);
        throw error;
      });
    } catch (error) {
      const named = this.nameFailure(error);
      this.log('error', 'adapter error', call, { normalized: named.data, original: error });
      throw named;
    }
  }

  private async write({ request, isStream, signal, url }: AiCall, isRefused: boolean): Promise<AiRequest> {
    const { extraHeaders, extraBody } = this.config;
    const added = Object.entries(parseExtra(extraHeaders)).map(([name, value]) => [name, String(value)]);
    const body = JSON.stringify(this.bodyFor(request, isStream, parseExtra(extraBody)));
    const secret = await this.credential(isRefused);
    const headers = { 'content-type': 'application/json', ...this.headersFor(request, secret) };
    // The client lets the later of two names hold, whatever their case.
    return {
      url,
      headers: { ...headers, ...Object.fromEntries(added) },
      secret,
      body,
      ...(signal && { signal }),
    };
  }

  private async credential(isRefused: boolean): Promise<string> {
    const { apiKey, accessTokenResolver } = this.config;
    const credential = accessTokenResolver ? await accessTokenResolver(isRefused) : apiKey;
    if (credential) return credential;
    throw accessTokenResolver
      ? configError('account_not_signed_in', '当前账户登录状态已失效，请重新登录后再使用。', undefined, 401)
      : configError('missing_api_key', 'AI 服务商 API Key 不可用', undefined, 401);
  }

  private nameFailure(error: unknown): AiAdapterError {
    if (error instanceof AiAdapterError) return error;
    if (error instanceof AiRequestError) return this.nameRefusal(error);
    const message = messageOf(error);
    return new AiAdapterError({ status: 0, code: '', type: '', message, raw: error }, { cause: error });
  }

  /** Only for whoever develops the program. Neither keys nor what was said stand in it. */
  private log(
    level: 'log' | 'error',
    event: string,
    { url, request, isStream }: AiCall,
    details: Record<string, unknown> = {},
  ): void {
    if (common.shell?.facts.packaged !== false) return;
    console[level](`[AI_CHAT] ${event}`, {
      protocol: this.protocol,
      provider: this.config.name,
      url: safeProviderUrl(url),
      model: request.model,
      stream: isStream,
      messageCount: request.messages.length,
      hasTools: Boolean(request.tools?.length),
      ...details,
    });
  }
}

/** Gateways end any stream like this, also where the protocol has no such event. */
const DONE = '[DONE]';

/**
 * Reads until `take` has the last event, or to the end. A last line without its line feed counts when it came
 * whole, and so does an answer in one piece: it may be an error.
 */
export async function readEvents(
  body: AsyncIterable<Uint8Array>,
  take: (event: Record<string, unknown>) => boolean,
): Promise<void> {
  const rest = await readEventStream(body, (data) => data !== DONE && take(recordOf(JSON.parse(data))));
  const last = rest && parseJson(dataOf(rest.lastLine) ?? rest.plainText);
  if (isPlainRecord(last)) take(last);
}

/** What a person has added to all requests, as JSON. */
function parseExtra(text: string): Record<string, unknown> {
  const value: unknown = text.trim() ? JSON.parse(text) : {};
  if (!isPlainRecord(value)) throw new Error('扩展配置必须是JSON对象');
  return value;
}
