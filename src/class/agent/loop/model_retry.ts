import { setTimeout as wait } from 'node:timers/promises';
import { isPlainRecord } from '../../../rules/records';

const AGENT_RATE_LIMIT_MAX_RETRIES = 4;
const AGENT_RATE_LIMIT_BASE_DELAY_MS = 1000;
const AGENT_RATE_LIMIT_MAX_DELAY_MS = 60_000;
const AGENT_MODEL_STREAM_RETRY_DELAYS_MS = [250, 750];

const RATE_LIMIT_CODES = ['rate_limited', 'rate_limit_exceeded', 'too_many_requests'];
/** 529 is what some services say when they are overloaded. */
const TRANSIENT_STATUSES = [408, 500, 502, 503, 504, 529];
const TRANSIENT_CODES = ['econnaborted', 'econnreset', 'etimedout', 'epipe', 'incomplete_stream'];
/** An error within an answer has no status, only the name that the service has for it. */
const TRANSIENT_NAMES = /overload|unavailable|timeout|^(api|server|internal|internal_?server)_?error$/;

interface ModelRetry {
  delayMs: number;
  maxRetries: number;
  reason: 'rate_limit' | 'transient';
}

/**
 * Whether asking again may help, and when; undefined when it won't. `attempt` counts all retries of the call so
 * far, whatever they were for.
 */
export function getAgentModelRetryDecision(error: unknown, attempt: number): ModelRetry | undefined {
  const { status, code, type, retryAfterMs } = readFailure(error);
  if (status === 429 || type === 'rate_limit_error' || RATE_LIMIT_CODES.includes(code)) {
    if (attempt >= AGENT_RATE_LIMIT_MAX_RETRIES) return undefined;
    const delayMs = Math.max(AGENT_RATE_LIMIT_BASE_DELAY_MS * 2 ** attempt, retryAfterMs);
    return {
      delayMs: Math.min(delayMs, AGENT_RATE_LIMIT_MAX_DELAY_MS),
      maxRetries: AGENT_RATE_LIMIT_MAX_RETRIES,
      reason: 'rate_limit',
    };
  }
  const isTransient =
    type === 'network_error' ||
    TRANSIENT_STATUSES.includes(status) ||
    TRANSIENT_CODES.includes(code) ||
    (status === 0 && [code, type].some((name) => TRANSIENT_NAMES.test(name)));
  const delayMs = isTransient ? AGENT_MODEL_STREAM_RETRY_DELAYS_MS[attempt] : undefined;
  if (delayMs === undefined) return undefined;
  return { delayMs, maxRetries: AGENT_MODEL_STREAM_RETRY_DELAYS_MS.length, reason: 'transient' };
}

const OUTAGE_BASE_DELAY_MS = 1000;
const OUTAGE_MAX_DELAY_MS = 60_000;
/** Longer than most outages. If the person comes back later, they can have the task go on. */
const OUTAGE_LIMIT_MS = 600_000;
/** After so many answers that break off the run fails, as each of them was paid for. */
const MAX_BROKEN_ANSWERS = 4;

/**
 * How long to wait for a service that has answered in this run before, so that its address and key are right.
 * Undefined if waiting is of no use any more. `waitedMs` is the time since the first failure in a row.
 */
export function getOutageDelay(error: unknown, attempt: number, waitedMs: number): number | undefined {
  const { code, retryAfterMs } = readFailure(error);
  const isBroken = code === 'incomplete_stream';
  if (!getAgentModelRetryDecision(error, 0) || (isBroken && attempt >= MAX_BROKEN_ANSWERS)) return undefined;
  const delayMs = retryAfterMs || Math.min(OUTAGE_BASE_DELAY_MS * 2 ** attempt, OUTAGE_MAX_DELAY_MS);
  return waitedMs + delayMs > OUTAGE_LIMIT_MS ? undefined : delayMs;
}

/**
 * Reads the facts of a failure. Adapters have them in their error's data, anything else in the error itself.
 */
export function readFailure(error: unknown) {
  const own: Record<string, unknown> = error instanceof Object ? { ...error } : {};
  const { status, code, type, retryAfterMs, raw, providerMessage } = isPlainRecord(own.data) ? own.data : own;
  return {
    /** The service's own word for why an answer has ended. */
    reason: String((isPlainRecord(raw) && raw.reason) || ''),
    said: String(providerMessage ?? ''),
    status: Number(status ?? 0),
    code: String(code ?? '').toLowerCase(),
    type: String(type ?? '').toLowerCase(),
    retryAfterMs: typeof retryAfterMs === 'number' && Number.isFinite(retryAfterMs) ? retryAfterMs : 0,
  };
}

/**
 * Waits, unless the signal fires. Then it fails at once, with an error whose name tells that it was a stop.
 */
export async function abortableDelay(delayMs: number, signal?: AbortSignal): Promise<void> {
  await wait(delayMs, undefined, { ref: false, ...(signal && { signal }) }).catch(() => {
    throw new DOMException('Agent model call cancelled', 'AbortError');
  });
}
