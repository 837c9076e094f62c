import { buildSettings, isConfigured } from '../../common/build_settings';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';

/**
 * If the service sends nothing for this long, the request is given up, so that it can't hold a sync or the
 * program's start for ever. An answer that goes on arriving may take longer.
 */
const SILENCE_LIMIT_MS = 30_000;

export const CloudCode = { success: 1000, signedOut: 1004 } as const;

/** The form of every answer of the cloud service. */
export interface CloudReply<T = unknown> {
  code: number | string;
  message: string;
  data: T;
}

/** The error to throw for an answer that isn't a success. */
export const refusalOf = ({ code, message }: CloudReply) =>
  code === CloudCode.signedOut ? new CodedError(message, code) : new Refusal(message);

/** Thrown when the HTTP status isn't between 200 and 299. */
class CloudStatusError extends Refusal {
  constructor(readonly status: number) {
    super(say('CLOUD_HTTP_FAILED', { status }));
  }
}

export function isUnauthorized(error: unknown): boolean {
  return error instanceof CloudStatusError && error.status === 401;
}

/** Whether the service refuses this very request, so that others may still pass. */
export function refusesContent(error: unknown): error is CloudStatusError {
  return error instanceof CloudStatusError && [400, 413, 422].includes(error.status);
}

export interface CloudRequest {
  path: string;
  /** Sent as JSON with POST; without a body the request is a GET. */
  body?: object;
  headers?: Record<string, string>;
}

export async function requestCloud<T>(request: CloudRequest): Promise<CloudReply<T>> {
  const text = await send(request);
  try {
    return JSON.parse(text) as CloudReply<T>;
  } catch (error) {
    throw new Refusal(say('CLOUD_UNREADABLE'), {
      cause: error,
    });
  }
}

/** Sends a report, and ignores the text of the answer. */
export async function reportToCloud(path: string, body: object): Promise<void> {
  await send({ path, body });
}

async function send({ path, body, headers }: CloudRequest): Promise<string> {
  if (!isConfigured(buildSettings.api)) throw new Refusal(say('CLOUD_NOT_SET_UP'));
  const limit = new AbortController();
  const silence = setTimeout(() => limit.abort(new Refusal(say('CLOUD_SILENT'))), SILENCE_LIMIT_MS);
  try {
    const response = await fetch(`${buildSettings.api}${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { ...(body && { 'Content-Type': 'application/json' }), ...headers },
      body: body && JSON.stringify(body),
      signal: limit.signal,
    });
    if (!response.ok) {
      await response.body?.cancel();
      throw new CloudStatusError(response.status);
    }
    // The answer is read part by part, since a new device gets the changes of years.
    const decoder = new TextDecoder();
    let text = '';
    for await (const part of response.body ?? []) {
      silence.refresh();
      text += decoder.decode(part, { stream: true });
    }
    return text + decoder.decode();
  } catch (error) {
    if (error instanceof Refusal) throw error;
    // The error itself only says "fetch failed"; its cause says why.
    throw new Refusal(say('CLOUD_UNREACHABLE', { reason: reasonOf((error as Error).cause ?? error) }), {
      cause: error,
    });
  } finally {
    clearTimeout(silence);
  }
}
