import { common } from '../../../common/common';
import { messageOf } from '../../../common/errors';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { type AiAnswer, type AiRequest, AiRequestError } from '../client';
import { normalizeAiError, safeProviderUrl } from '../provider_error';
import type {
  AgentProviderConfig,
  AiAdapterRequest,
  AiAdapterResult,
  AiStreamEvent,
  ProtocolAdapter,
} from './adapter';
import { AiAdapterError } from './adapter_error';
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
  protected abstract headersFor(request: AiAdapterRequest): Record<string, string>;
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

  chat(request: AiAdapterRequest, signal?: AbortSignal): Promise<AiAdapterResult> {
    return this.run(request, false, signal, async (call) =>
      this.readWhole(await this.config.client.read(this.write(call)), call),
    );
  }

  streamChat(
    request: AiAdapterRequest,
    onEvent: (event: AiStreamEvent) => void,
    signal?: AbortSignal,
  ): Promise<AiAdapterResult> {
    return this.run(request, true, signal, async (call) => {
      const result = await this.config.client.stream(this.write(call), (answer) =>
        this.readStream(answer, call, onEvent),
      );
      onEvent({ type: 'done', result });
      return result;
    });
  }

  private async run(
    request: AiAdapterRequest,
    isStream: boolean,
    signal: AbortSignal | undefined,
    send: (call: AiCall) => Promise<AiAdapterResult>,
  ): Promise<AiAdapterResult> {
    let url = '';
    try {
      url = this.urlFor(request, isStream);
      this.log('log', 'request', { url, request, isStream });
      return await send({ request, isStream, signal, url });
    } catch (error) {
      const named = toAdapterError(error);
      this.log(
        'error',
        'adapter error',
        { url, request, isStream },
        { normalized: named.data, original: error },
      );
      throw named;
    }
  }

  private write({ request, isStream, signal, url }: AiCall): AiRequest {
    const { apiKey, extraHeaders, extraBody } = this.config;
    const added = Object.entries(parseExtra(extraHeaders)).map(([name, value]) => [name, String(value)]);
    return {
      url,
      headers: {
        'content-type': 'application/json',
        ...this.headersFor(request),
        ...Object.fromEntries(added),
      },
      secret: apiKey,
      body: JSON.stringify(this.bodyFor(request, isStream, parseExtra(extraBody))),
      ...(signal && { signal }),
    };
  }

  /** Only for whoever develops the program. Neither keys nor what was said stand in it. */
  private log(
    level: 'log' | 'error',
    event: string,
    { url, request, isStream }: Omit<AiCall, 'signal'>,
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

function toAdapterError(error: unknown): AiAdapterError {
  if (error instanceof AiAdapterError) return error;
  if (error instanceof AiRequestError) return new AiAdapterError(normalizeAiError(error), { cause: error });
  const message = messageOf(error);
  return new AiAdapterError({ status: 0, code: '', type: '', message, raw: error }, { cause: error });
}

/** What a person has added to all requests, as JSON. */
function parseExtra(text: string): Record<string, unknown> {
  const value: unknown = text.trim() ? JSON.parse(text) : {};
  if (!isPlainRecord(value)) throw new Error('扩展配置必须是JSON对象');
  return value;
}
