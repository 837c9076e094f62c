import { unescape as decode } from 'node:querystring';
import { type Duplex, pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import type { Dispatcher } from 'undici';
import { messageOf } from '../../common/errors';
import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import { parseJson } from '../parse_json';
import { undici } from './http_library';
import { type AiRoute, createAiNetworkConfig } from './network';
import { type AiFailure, type AiHeaders, withoutSecret } from './provider_error';

/**
 * After so long a silence a request fails. A model may think for minutes before it says anything, and between
 * two words.
 */
export const SILENCE_LIMIT_MS = 300_000;
const MAX_PROVIDER_ERROR_BYTES = 65_536;
const MOST_REDIRECTS = 5;
/**
 * No answer in one piece is longer: a list of models has some kilobytes. One that goes on and on would fill
 * the memory.
 */
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;
/**
 * How long a service may take to end its answer after the last event. If it does, the connection serves the
 * next request.
 */
const END_LIMIT_MS = 1000;

export interface AiRequest {
  url: string;
  /** A later header replaces an earlier one of the same name, whatever its case. */
  headers: Record<string, string>;
  /** The key or token in the headers, which is masked wherever an answer repeats it. */
  secret: string;
  /** Sent with POST; without it the request is a GET. */
  body?: string;
  signal?: AbortSignal;
}

/** A successful answer while it arrives. */
export interface AiAnswer {
  headers: AiHeaders;
  /** The content, already unpacked. */
  body: AsyncIterable<Buffer>;
}

/** A provider has refused a request, or the request never reached one. */
export class AiRequestError extends Error implements AiFailure {
  status?: number;
  statusText?: string;
  headers?: AiHeaders;
  body?: unknown;
  url?: string;
  code?: string;

  constructor(message: string, failure: Omit<AiFailure, 'message'>, cause?: unknown) {
    super(message, { cause });
    Object.assign(this, failure);
  }
}

/**
 * Talks to one provider, through the proxy and the name lookup that belong to it. If the signal fires, the
 * request fails at once with the signal's own reason. Every other failure on the way is an `AiRequestError`.
 */
export class AiClient {
  private readonly dispatcher: Dispatcher;

  constructor(
    provider: AiRoute,
    private readonly limits: { reachMs?: number; silenceMs?: number } = {},
  ) {
    this.dispatcher = createAiNetworkConfig(provider, limits.reachMs);
  }

  /** Ends all connections, with whatever is under way on them. */
  async close(): Promise<void> {
    await this.dispatcher.destroy();
  }

  /** The whole answer as a JSON value, or as text if it isn't JSON. */
  async read(asked: AiRequest): Promise<unknown> {
    const answer = await this.stream(asked, ({ body }) => readText(body));
    return parseJson(answer) ?? answer;
  }

  /** Hands a successful answer to `take`, which may stop reading when it has enough. */
  async stream<Result>(asked: AiRequest, take: (answer: AiAnswer) => Promise<Result>): Promise<Result> {
    const answer = await this.send(asked);
    // A failure reaches the code that reads the body. When nobody reads any more, it doesn't matter.
    const body = unpack(answer).on('error', () => {});
    try {
      if (answer.statusCode < 200 || answer.statusCode >= 300) {
        throw await untilAborted(asked.signal, refused(asked, answer, body));
      }
      const pieces = body.iterator({ destroyOnReturn: false });
      const result = await take({ headers: answer.headers, body: pieces });
      letEnd(body);
      return result;
    } catch (error) {
      const isBroken = error === body.errored;
      body.destroy();
      throw isBroken ? lost(asked, error, true) : error;
    }
  }

  /**
   * Follows redirects within one origin. Another origin never gets the key, so a redirect there is given as
   * the answer.
   */
  private async send(asked: AiRequest): Promise<Dispatcher.ResponseData> {
    const { url, headers, body, signal } = asked;
    const silenceMs = this.limits.silenceMs ?? SILENCE_LIMIT_MS;
    try {
      let address = new URL(url);
      for (let redirects = 0; ; redirects += 1) {
        const sent = undici().request(address, {
          dispatcher: this.dispatcher,
          method: body === undefined ? 'GET' : 'POST',
          headers: mergeHeaders(
            { accept: 'application/json, text/event-stream, */*', 'user-agent': 'kv-term' },
            headers,
            loginOf(address),
          ),
          body: body ?? null,
          signal: signal ?? null,
          headersTimeout: silenceMs,
          bodyTimeout: silenceMs,
        });
        const answer = await untilAborted(signal, sent);
        const next =
          body === undefined && redirects < MOST_REDIRECTS ? redirectOf(answer, address) : undefined;
        if (next?.origin !== address.origin) return answer;
        await answer.body.dump();
        address = next;
      }
    } catch (error) {
      throw lost(asked, error);
    }
  }
}

/**
 * Merges headers. The case of their names doesn't matter, and a later one takes the place of an earlier one.
 */
function mergeHeaders(...lists: Record<string, string>[]): Record<string, string> {
  const entries = lists.flatMap((headers) => Object.entries(headers));
  return Object.fromEntries(entries.map(([name, value]) => [name.toLowerCase(), value]));
}

/**
 * The login that stands in an address, as a gateway may ask for one ahead of the key. People may have written
 * a percent sign there as it is.
 */
function loginOf({ username, password }: URL): Record<string, string> {
  if (!username) return {};
  const login = `${decode(username)}:${decode(password)}`;
  return { authorization: `Basic ${Buffer.from(login).toString('base64')}` };
}

function redirectOf({ statusCode, headers }: Dispatcher.ResponseData, from: URL): URL | undefined {
  const location = String(headers.location ?? '');
  const isRedirect = statusCode >= 300 && statusCode < 400 && location !== '';
  return isRedirect && URL.canParse(location, from) ? new URL(location, from) : undefined;
}

const UNPACKERS: Record<string, () => Duplex> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
};

/** Gateways pack answers without being asked. An answer in an unknown packing is left as it is. */
function unpack({ headers, body }: Dispatcher.ResponseData): Readable {
  const packings = String(headers['content-encoding'] ?? '')
    .toLowerCase()
    .split(',');
  return packings.reduceRight<Readable>((packed, name) => {
    const unpacker = UNPACKERS[name.trim()]?.();
    // A failure reaches the code that reads the last of these streams.
    return unpacker ? pipeline(packed, unpacker, () => {}) : packed;
  }, body);
}

function letEnd(body: Readable): void {
  const limit = setTimeout(() => body.destroy(), END_LIMIT_MS).unref();
  body.once('close', () => clearTimeout(limit)).resume();
}

async function refused(
  { url, secret }: AiRequest,
  answer: Dispatcher.ResponseData,
  body: Readable,
): Promise<AiRequestError> {
  const masked = (text: string) => withoutSecret(text, secret);
  const content = masked(await readErrorBody(body));
  const headers = Object.entries(answer.headers).map(([name, value]) => [
    name,
    Array.isArray(value) ? value.map(masked) : masked(value ?? ''),
  ]);
  return new AiRequestError(`HTTP ${answer.statusCode}`, {
    status: answer.statusCode,
    statusText: masked(answer.statusText),
    headers: Object.fromEntries(headers),
    body: parseJson(content) ?? content,
    url: masked(url),
  });
}

/** Reads an answer in one piece, and fails if it is longer than any can be. */
export async function readText(body: AsyncIterable<Buffer>): Promise<string> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of body) {
    length += part.length;
    if (length > MAX_ANSWER_BYTES) throw new Error(say('AI_ANSWER_TOO_LONG'));
    parts.push(part);
  }
  return new TextDecoder().decode(Buffer.concat(parts));
}

/** Reads the text of a refusal. If its rest never arrives, what has arrived counts. A long page is cut. */
async function readErrorBody(body: AsyncIterable<Buffer>): Promise<string> {
  const decoder = new TextDecoder();
  let content = '';
  let left = MAX_PROVIDER_ERROR_BYTES;
  try {
    for await (const part of body) {
      content += decoder.decode(part.subarray(0, left), { stream: true });
      left -= part.length;
      if (left < 0) return `${content.trim()}\n${say('AI_REST_LEFT_OUT')}`;
    }
  } catch {
    // If the text can't be read to its end, the status tells enough.
  }
  return (content + decoder.decode()).trim();
}

/** The system's names for what the library has codes of its own for. */
const NETWORK_CODES: Record<string, string> = {
  UND_ERR_CONNECT_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_HEADERS_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_BODY_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_SOCKET: 'ECONNRESET',
  EPIPE: 'ECONNRESET',
};

/** The error for a request or an answer that the network has lost. The reason of a stop stays what it is. */
function lost({ url, secret, signal }: AiRequest, error: unknown, isBroken = false): unknown {
  const isLate = error instanceof Error && error.name === 'TimeoutError';
  if (signal?.aborted && error === signal.reason && !isLate) return error;
  const message = messageOf(error);
  const given = error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : '';
  const known = isLate ? 'ETIMEDOUT' : NETWORK_CODES[given];
  const code = known ?? (isBroken ? 'ECONNRESET' : given);
  return new AiRequestError(withoutSecret(message, secret), { code, url: withoutSecret(url, secret) }, error);
}
