import { common } from '../../../common/common';
import { messageOf } from '../../../common/errors';
import { say } from '../../../common/say';
import { untilAborted } from '../../../common/until_aborted';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { type AiAnswer, type AiRequest, AiRequestError, readText } from '../client';
import { normalizeAiError, safeProviderUrl, withoutSecret } from '../provider_error';
import type {
  AgentProviderConfig,
  AiAdapterRequest,
  AiAdapterResult,
  AiStreamEvent,
  ProtocolAdapter,
} from './adapter';
import {
  AiAdapterError,
  configError,
  errorInStream,
  MALFORMED_CALL,
  TOO_LONG_REQUEST,
} from './adapter_error';
import { type Endpoint, htmlAnswer, parseAnswerText } from './answer_text';
import { dataOf, readEventStream } from './event_stream';
import { recordOf } from './messages';

/** Services and gateways end streams like this, whether or not the protocol has a last event of its own. */
const DONE = '[DONE]';
/** If an answer begins like this, its stream broke off before it said anything. */
const SIGN_OF_EVENTS = /^(:|event:)/;

/**
 * The length of an answer with its reasoning and the arguments of a call: twice what any model can give.
 * Beyond it the model goes round in circles, and its service doesn't stop it.
 */
const MOST_CHARACTERS = 2_000_000;

/** What the events of an answer have told so far. */
export interface StreamedAnswer {
  /** Tells whether this was the last event. */
  take(event: Record<string, unknown>): boolean;
  /** Fails when the answer isn't whole. `hasLastEvent`: the stream said itself that it was over. */
  result(hasLastEvent: boolean): AiAdapterResult;
}

/** One request on its way. */
interface AiCall {
  request: AiAdapterRequest;
  isStream: boolean;
  signal: AbortSignal | undefined;
  url: string;
  /** The key or token with which the request was sent. */
  secret: string;
}

type ReadAnswer = (answer: AiAnswer, call: AiCall) => Promise<AiAdapterResult>;

/** Models that have only answered plain requests, as long as the program runs. */
const PLAIN_MODELS = new Set<string>();

/**
 * Whether the service has refused how the request is put, and not its length, or what the model has made of
 * it.
 */
function isRefusal(error: unknown): boolean {
  if (!(error instanceof AiAdapterError)) return false;
  const { status, code, message } = error.data;
  const text = `${code} ${message}`;
  return [400, 422].includes(status) && !TOO_LONG_REQUEST.test(text) && !MALFORMED_CALL.test(text);
}

/** What every protocol does alike: one request goes out, its answer is read, and what went wrong gets a name. */
export abstract class PostedAdapter implements ProtocolAdapter {
  /** The name of the protocol in the log. */
  protected abstract readonly protocol: string;
  protected abstract readonly endpoint: Endpoint;

  constructor(protected readonly config: AgentProviderConfig) {}

  protected abstract urlFor(request: AiAdapterRequest, isStream: boolean): string;
  protected abstract headersFor(request: AiAdapterRequest, credential: string): Record<string, string>;
  /** `extraBody` is what the person has added. Most of it replaces what the protocol says itself. */
  protected abstract bodyFor(
    request: AiAdapterRequest,
    isStream: boolean,
    extraBody: Record<string, unknown>,
  ): Record<string, unknown>;
  /** Reads an answer that has come in one piece. */
  protected abstract readAnswer(answer: unknown): AiAdapterResult;
  protected abstract openStream(model: string, onEvent: (event: AiStreamEvent) => void): StreamedAnswer;

  chat(request: AiAdapterRequest, signal?: AbortSignal): Promise<AiAdapterResult> {
    return this.run(request, false, signal, async ({ body }, call) =>
      this.readWhole(await readText(body), call),
    );
  }

  streamChat(
    request: AiAdapterRequest,
    onEvent: (event: AiStreamEvent) => void,
    signal?: AbortSignal,
  ): Promise<AiAdapterResult> {
    return this.run(request, true, signal, async ({ body }, call) => {
      const result = await this.readStream(body, call, onEvent);
      onEvent({ type: 'done', result });
      return result;
    });
  }

  private readWhole(text: string, call: AiCall): AiAdapterResult {
    const { request } = call;
    const answer = this.parse(text, call);
    const result = this.readAnswer(answer);
    // An empty answer may be an error: gateways report one in forms of their own, and call it a success.
    if (!result.finishReason && !result.content && result.toolCalls.length === 0) throw errorInStream(answer);
    return { ...result, model: result.model || request.model };
  }

  /**
   * Parses an answer or an event. An error can take the place of each, even in a form that isn't the
   * protocol's own.
   */
  private parse(text: string, { url }: AiCall): Record<string, unknown> {
    const record = recordOf(parseAnswerText(text, url, this.endpoint));
    if (record.error) throw errorInStream(record);
    return record;
  }

  private async readStream(
    body: AiAnswer['body'],
    call: AiCall,
    onEvent: (event: AiStreamEvent) => void,
  ): Promise<AiAdapterResult> {
    const stream = this.openStream(call.request.model, bounded(onEvent));
    let hasLastEvent = false;
    const take = (data: string) => {
      hasLastEvent = data === DONE;
      return hasLastEvent || stream.take(this.parse(data, call));
    };
    const rest = await readEventStream(body, take);
    const last = rest && dataOf(rest.lastLine);
    // If the last event came whole, it counts even without its line feed.
    if (last !== undefined && (last === DONE || parseJson(last))) take(last);
    const text = last === undefined ? rest?.plainText.trim() : '';
    if (!text || SIGN_OF_EVENTS.test(text)) return stream.result(hasLastEvent);
    // Some services answer in one piece although they are asked for events.
    const result = this.readWhole(text, call);
    if (result.content) onEvent({ type: 'delta', content: result.content });
    return result;
  }

  /** Refuses a web page before any of it is read. */
  private refusePage({ headers }: AiAnswer, url: string): void {
    const contentType = String(headers['content-type'] ?? '').toLowerCase();
    if (!contentType.includes('text/html')) return;
    throw htmlAnswer(this.endpoint, { url, contentType, reason: 'html_content_type' });
  }

  /** Sends a request. A service may refuse what it doesn't know, and is then asked once more without it. */
  private async run(
    request: AiAdapterRequest,
    isStream: boolean,
    signal: AbortSignal | undefined,
    read: ReadAnswer,
  ): Promise<AiAdapterResult> {
    const call: AiCall = { request, isStream, signal, url: '', secret: '' };
    const plainCall = { ...call, request: { ...request, isPlain: true } };
    const model = `${this.config.baseUrl} ${this.config.chatCompletionsUrl} ${request.model}`;
    if (request.isPlain || PLAIN_MODELS.has(model)) return this.ask(plainCall, read);
    try {
      return await this.ask(call, read);
    } catch (error) {
      if (signal?.aborted || !isRefusal(error)) throw error;
      const result = await this.ask(plainCall, read).catch((second) => {
        // The first refusal says what is wrong with the whole request.
        throw isRefusal(second) ? error : second;
      });
      PLAIN_MODELS.add(model);
      return result;
    }
  }

  private async ask(call: AiCall, read: ReadAnswer): Promise<AiAdapterResult> {
    const { request, isStream } = call;
    const post = async (isRefused: boolean) =>
      this.config.client.stream(await this.write(call, isRefused), (answer) => {
        this.refusePage(answer, call.url);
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
      const named = withoutKey(nameFailure(error), call.secret);
      this.log('error', 'adapter error', call, { normalized: named.data, original: named.cause });
      throw named;
    }
  }

  private async write(call: AiCall, isRefused: boolean): Promise<AiRequest> {
    const { request, isStream, signal, url } = call;
    const { extraHeaders, extraBody } = this.config;
    const added = Object.entries(parseExtra(extraHeaders)).map(([name, value]) => [name, String(value)]);
    const body = JSON.stringify(this.bodyFor(request, isStream, parseExtra(extraBody)));
    const secret = await untilAborted(signal, this.credential(isRefused));
    call.secret = secret;
    const headers = { 'content-type': 'application/json', ...this.headersFor(request, secret) };
    // The person's own headers come last: of two with the same name, the client sends the later one, whatever
    // its case.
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
      ? configError('account_not_signed_in', say('AI_SIGN_IN_EXPIRED'), undefined, 401)
      : configError('missing_api_key', say('AI_KEY_UNUSABLE'), undefined, 401);
  }

  /** Writes a log only for those who develop the program. Neither keys nor what was said stand in it. */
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

/** Passes events on, and fails once an answer gets longer than any can be. */
function bounded(onEvent: (event: AiStreamEvent) => void): typeof onEvent {
  let length = 0;
  return (event) => {
    if (event.type === 'delta') length += event.content.length;
    else if (event.type === 'reasoning_delta') length += event.reasoning.length;
    const written = event.type === 'tool_call_delta' ? event.toolCall.function.arguments.length : 0;
    if (length + written > MOST_CHARACTERS) throw new Error(say('AI_ANSWER_TOO_LONG'));
    onEvent(event);
  };
}

function nameFailure(error: unknown): AiAdapterError {
  if (error instanceof AiAdapterError) return error;
  if (error instanceof AiRequestError) return nameRefusal(error);
  const data = { status: 0, code: '', type: '', message: messageOf(error), raw: error };
  const named = new AiAdapterError(data, { cause: error });
  // A stop keeps its name, by which others know it.
  if (error instanceof Error && error.name === 'AbortError') named.name = error.name;
  return named;
}

/** Takes the key out of an error. A service may repeat it within an answer, not only in a refusal. */
function withoutKey(error: AiAdapterError, secret: string): AiAdapterError {
  const message = withoutSecret(error.message, secret);
  if (message === error.message) return error;
  return new AiAdapterError({ ...error.data, message, providerMessage: message, raw: undefined });
}

/**
 * Turns a refusal into an error with a name. A redirect is one, too: the key is for this address only, so
 * nobody follows to another.
 */
function nameRefusal(refusal: AiRequestError): AiAdapterError {
  const { status = 0, headers = {} } = refusal;
  if (status < 300 || status >= 400) return new AiAdapterError(normalizeAiError(refusal), { cause: refusal });
  const location = String(headers.location ?? '');
  const advice = location ? say('AI_USE_REDIRECTED_ADDRESS', { location }) : say('AI_CHECK_ADDRESS');
  return configError('redirect', say('AI_REDIRECTED', { reason: advice }), { location }, status);
}

/** What a person has added to all requests, as JSON. */
function parseExtra(text: string): Record<string, unknown> {
  const value: unknown = text.trim() ? JSON.parse(text) : {};
  if (!isPlainRecord(value)) throw new Error(say('AI_EXTRA_NOT_JSON'));
  return value;
}
