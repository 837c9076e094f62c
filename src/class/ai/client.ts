import { unescape as decode } from 'node:querystring';
import { type Dispatcher, request } from 'undici';
import { messageOf } from '../../common/errors';
import { parseJson } from '../parse_json';
import { type AiRoute, createAiNetworkConfig } from './network';
import { type AiFailure, type AiHeaders, withoutSecret } from './provider_error';

/** A model may think for minutes before it says anything. */
const SILENCE_LIMIT_MS = 300_000;
const MAX_PROVIDER_ERROR_BYTES = 65_536;
const MOST_REDIRECTS = 5;
/** A list of models has some kilobytes. What goes on and on is none, and would fill the memory. */
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

export interface AiRequest {
  url: string;
  headers: Record<string, string>;
  /** The key or token in the headers, which is masked wherever an answer repeats it. */
  secret: string;
  /** Sent with POST; without it the request is a GET. */
  body?: string;
  signal?: AbortSignal;
}

/** A request that a provider has refused, or that never reached one. */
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

/** Talks to one provider, through the proxy and the name lookup that belong to it. */
export class AiClient {
  private readonly dispatcher: Dispatcher;

  constructor(provider: AiRoute) {
    this.dispatcher = createAiNetworkConfig(provider);
  }

  /** Ends whatever is under way too. */
  async close(): Promise<void> {
    await this.dispatcher.destroy();
  }

  /** The whole answer as a JSON value, or as text when it is none. */
  async read(asked: AiRequest): Promise<unknown> {
    const { body } = await this.send(asked);
    try {
      const answer = await readWhole(body);
      return parseJson(answer) ?? answer;
    } catch (error) {
      throw lost(asked, error);
    }
  }

  /** Gives a good answer unread; every other one fails. */
  async send(asked: AiRequest): Promise<Dispatcher.ResponseData> {
    let answer: Dispatcher.ResponseData;
    try {
      answer = await this.follow(asked);
    } catch (error) {
      throw lost(asked, error);
    }
    if (answer.statusCode >= 200 && answer.statusCode < 300) return answer;
    throw await refused(asked, answer);
  }

  /** Another origin never gets the key: its answer stands as the redirect that it is. */
  private async follow({ url, headers, body, signal }: AiRequest): Promise<Dispatcher.ResponseData> {
    let address = new URL(url);
    for (let redirects = 0; ; redirects += 1) {
      const answer = await request(address, {
        dispatcher: this.dispatcher,
        method: body === undefined ? 'GET' : 'POST',
        headers: { accept: 'application/json', 'user-agent': 'kv-term', ...headers, ...loginOf(address) },
        body: body ?? null,
        signal: signal ?? null,
        headersTimeout: SILENCE_LIMIT_MS,
        bodyTimeout: SILENCE_LIMIT_MS,
      });
      const next = body === undefined && redirects < MOST_REDIRECTS ? redirectOf(answer, address) : undefined;
      if (next?.origin !== address.origin) return answer;
      await answer.body.dump();
      address = next;
    }
  }
}

/** A gateway may ask for a login ahead of the key. People write a percent sign as it is. */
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

async function refused({ url, secret }: AiRequest, answer: Dispatcher.ResponseData): Promise<AiRequestError> {
  const masked = (text: string) => withoutSecret(text, secret);
  const content = masked(await readErrorBody(answer.body));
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

async function readWhole(body: Dispatcher.ResponseData['body']): Promise<string> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of body as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > MAX_ANSWER_BYTES) throw new Error('The answer is too long.');
    parts.push(part);
  }
  return new TextDecoder().decode(Buffer.concat(parts));
}

/** What has arrived counts, also when the rest never does; a page of any length is cut. */
async function readErrorBody(body: Dispatcher.ResponseData['body']): Promise<string> {
  const decoder = new TextDecoder();
  let content = '';
  let left = MAX_PROVIDER_ERROR_BYTES;
  try {
    for await (const part of body as AsyncIterable<Buffer>) {
      content += decoder.decode(part.subarray(0, left), { stream: true });
      left -= part.length;
      if (left < 0) return `${content.trim()}\n[响应内容已截断]`;
    }
  } catch {
    // The status tells enough.
  }
  return (content + decoder.decode()).trim();
}

/** The library's own codes, by the names that the system has for the same. */
const NETWORK_CODES: Record<string, string> = {
  UND_ERR_CONNECT_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_HEADERS_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_BODY_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_SOCKET: 'ECONNRESET',
};

function lost({ url, secret }: AiRequest, error: unknown): AiRequestError {
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  const isLate = error instanceof Error && error.name === 'TimeoutError';
  return new AiRequestError(
    withoutSecret(messageOf(error), secret),
    { code: isLate ? 'ETIMEDOUT' : (NETWORK_CODES[code] ?? code), url: withoutSecret(url, secret) },
    error,
  );
}
