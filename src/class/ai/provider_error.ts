import { say } from '../../common/say';
import { isPlainRecord } from '../../rules/records';
import type { TextCode } from '../../rules/texts';
import { parseJson } from '../parse_json';

const MAX_PROVIDER_ERROR_CHARS = 4096;
const MAX_PROVIDER_MESSAGE_CHARS = 500;
const MAX_RAW_CHARS = 1000;
/** No wait is longer, whatever the provider asks for: the person does better to come back later. */
const MAX_PROVIDER_RETRY_DELAY_MS = 600_000;
/** The statuses of a busy service: a rate limit, and two ways to say that there is too much to do. */
const BUSY_STATUSES = [429, 503, 529];

export type AiHeaders = Record<string, string | string[] | undefined>;

/** What is known of a request that failed. */
export interface AiFailure {
  /** 0 or missing if no answer came. */
  status?: number;
  statusText?: string;
  headers?: AiHeaders;
  /** The answer: a JSON value, or text if it isn't JSON. */
  body?: unknown;
  url?: string;
  /** An error code of the network, such as ECONNRESET. */
  code?: unknown;
  message?: string;
}

/**
 * A failed request as the program goes on with it. The message shows what the provider has said and guesses no
 * cause: a status can mean anything behind a gateway.
 */
export interface NormalizedAiError {
  status: number;
  code: string;
  type: string;
  message: string;
  providerMessage: string;
  /** How long the provider asks to wait; only when it is busy. */
  retryAfterMs?: number;
  /** The answer for the program to read, never to be shown: its secrets are not masked. */
  raw: unknown;
}

/** What to do about a service that can't be reached. */
const NETWORK_ADVICE = {
  ECONNREFUSED: 'AI_UNREACHABLE_ADDRESS',
  EHOSTUNREACH: 'AI_UNREACHABLE',
  ENETUNREACH: 'AI_UNREACHABLE',
  ENOTFOUND: 'AI_NAME_UNKNOWN',
  EAI_AGAIN: 'AI_DNS_FAILED',
  ENODATA: 'AI_DNS_EMPTY',
  ETIMEDOUT: 'AI_TIMEOUT',
  ECONNABORTED: 'AI_TIMEOUT',
  ECONNRESET: 'AI_CONNECTION_LOST',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'AI_CERTIFICATE_UNTRUSTED',
  SELF_SIGNED_CERT_IN_CHAIN: 'AI_CERTIFICATE_UNTRUSTED',
  ERR_TLS_CERT_ALTNAME_INVALID: 'AI_CERTIFICATE_OTHER_NAME',
  CERT_HAS_EXPIRED: 'AI_CERTIFICATE_EXPIRED',
  ERR_SSL_WRONG_VERSION_NUMBER: 'AI_WRONG_PROTOCOL',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'AI_CERTIFICATE_UNVERIFIED',
} as const satisfies Record<string, TextCode>;

export function normalizeAiError(error: unknown): NormalizedAiError {
  const failure: AiFailure = error instanceof Object ? error : { message: textOf(error) };
  const status = Number(failure.status ?? 0);
  const networkCode = textOf(failure.code);
  const networkMessage =
    networkCode in NETWORK_ADVICE && say(NETWORK_ADVICE[networkCode as keyof typeof NETWORK_ADVICE]);
  const provider = readProviderError(failure.body);
  const ownMessage = redactProviderText((failure.message ?? '').trim());
  const cause = status === 0 ? [networkMessage, ownMessage] : [];
  const retryAfterMs = BUSY_STATUSES.includes(status)
    ? getProviderRetryDelayMs(failure.headers ?? {}, provider.raw)
    : undefined;
  return {
    status,
    code: provider.code || networkCode.toLowerCase(),
    type: provider.type || (networkMessage ? 'network_error' : 'unknown_error'),
    message:
      [...cause, formatProviderError(failure, status, provider.message)].filter(Boolean).join('\n') ||
      ownMessage ||
      say('AI_REQUEST_FAILED'),
    providerMessage: provider.message,
    ...(retryAfterMs !== undefined && { retryAfterMs }),
    raw: provider.raw,
  };
}

function formatProviderError(
  { statusText = '', body, url = '', headers = {} }: AiFailure,
  status: number,
  providerMessage: string,
): string {
  const requestId = ['cf-ray', 'x-request-id', 'request-id'].map((name) => readHeader(headers, name));
  const address = safeProviderUrl(url);
  return [
    status !== 0 && say('AI_HTTP_FAILED', { status, statusText }).trim(),
    providerRawText(body) || providerMessage,
    address && `url: ${address}`,
    requestId.find(Boolean) && `request-id: ${requestId.find(Boolean)}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Reads what a provider says of an error. Vendors agree on no form, and gateways put their own around it. */
function readProviderError(body: unknown): { code: string; type: string; message: string; raw: unknown } {
  if (!body) return { code: '', type: '', message: '', raw: body };
  const value = typeof body === 'string' ? parseJson(body) : body;
  if (value === undefined) {
    const text = textOf(body).trim();
    const message = redactProviderText(text).slice(0, MAX_PROVIDER_MESSAGE_CHARS);
    return { code: '', type: '', message, raw: text.slice(0, MAX_RAW_CHARS) };
  }
  const part = (isPlainRecord(value) ? value.error : undefined) ?? value;
  const fields = isPlainRecord(part) ? part : {};
  const plain = typeof part === 'string' || typeof part === 'number' ? part : undefined;
  const message = textOf(fields.message ?? fields.msg ?? fields.error_description ?? plain);
  return {
    code: textOf(fields.code),
    type: textOf(fields.type),
    message: redactProviderText(message).slice(0, MAX_PROVIDER_MESSAGE_CHARS),
    raw: typeof value === 'object' ? value : textOf(value).slice(0, MAX_RAW_CHARS),
  };
}

function providerRawText(body: unknown): string {
  if (body === undefined || body === null) return '';
  return redactProviderText(typeof body === 'string' ? body.trim() : JSON.stringify(body));
}

const TOKEN = /(authorization\s*[:=]\s*bearer\s+)[^\s,"'}]+/gi;
const SECRET = /((?:api[_-]?key|access[_-]?token|secret|password)\s*(?:["']\s*)?[:=]\s*["']?)[^\s,"'}]+/gi;

export function redactProviderText(text: string): string {
  return text.replace(TOKEN, '$1****').replace(SECRET, '$1****').slice(0, MAX_PROVIDER_ERROR_CHARS);
}

/** Masks a known key. A service may repeat it anywhere, also as it stands in an address or in JSON. */
export function withoutSecret(text: string, secret: string): string {
  if (!secret) return text;
  const written = [secret, encodeURIComponent(secret), secret.replaceAll('/', '\\/')];
  return written.reduce((rest, one) => rest.replaceAll(one, '****'), text);
}

const SECRET_PARAMETER = /key|token|secret|auth|signature|password/i;

/** An address for logs and messages, without the parts that only the provider may read. */
export function safeProviderUrl(address: string): string {
  const text = address.trim();
  if (!URL.canParse(text)) return redactProviderText(text);
  const url = new URL(text);
  if (url.username) url.username = '****';
  if (url.password) url.password = '****';
  for (const name of new Set(url.searchParams.keys())) {
    if (SECRET_PARAMETER.test(name)) url.searchParams.set(name, '****');
  }
  return url.href;
}

const readHeader = (headers: AiHeaders, name: string) => textOf([headers[name]].flat()[0]).trim();

function getProviderRetryDelayMs(headers: AiHeaders, raw: unknown): number | undefined {
  const milliseconds = Number(readHeader(headers, 'retry-after-ms'));
  const answer = isPlainRecord(raw) ? raw : {};
  const { details } = isPlainRecord(answer.error) ? answer.error : answer;
  const hints = Array.isArray(details) ? details.filter(isPlainRecord) : [];
  const delay = Math.max(
    Number.isFinite(milliseconds) ? milliseconds : 0,
    parseRetryAfterMs(readHeader(headers, 'retry-after')),
    parseDurationMs(readHeader(headers, 'x-ratelimit-reset-requests')),
    parseDurationMs(readHeader(headers, 'x-ratelimit-reset-tokens')),
    ...hints.map(({ retryDelay }) => parseDurationMs(textOf(retryDelay))),
  );
  return delay > 0 ? Math.min(Math.ceil(delay), MAX_PROVIDER_RETRY_DELAY_MS) : undefined;
}

/** Reads a number of seconds, or the time when the wait is over. */
export function parseRetryAfterMs(text: string): number {
  if (/^\d+(\.\d+)?$/.test(text)) return Number(text) * 1000;
  return Math.max(0, Date.parse(text) - Date.now() || 0);
}

const UNIT_MS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 };

/** Reads a duration such as "1m30s"; 0 for anything else. */
export function parseDurationMs(text: string): number {
  const compact = text.toLowerCase().replace(/\s/g, '');
  if (!/^(\d+(\.\d+)?(ms|s|m|h))+$/.test(compact)) return 0;
  const parts = [...compact.matchAll(/([\d.]+)([a-z]+)/g)];
  const sum = parts.reduce((total, [, count, unit = '']) => total + Number(count) * (UNIT_MS[unit] ?? 0), 0);
  return Number.isFinite(sum) ? sum : 0;
}

const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));
