import { buildSettings, isConfigured } from '../../common/build_settings';
import { messageOf, Refusal } from '../../common/errors';

/** A service that accepts a request and stays silent must not hold a sync, or start-up, for ever. */
const REQUEST_TIMEOUT_MS = 30_000;

export const CloudCode = { success: 1000, signedOut: 1004 } as const;

/** What every answer of the cloud service looks like. */
export interface CloudReply<T = unknown> {
  code: number | string;
  message: string;
  data: T;
}

/** An answer outside 200 to 299. */
export class CloudStatusError extends Refusal {
  constructor(readonly status: number) {
    super(`云服务返回状态 ${status}`);
  }
}

export function isUnauthorized(error: unknown): boolean {
  return error instanceof CloudStatusError && error.status === 401;
}

export interface CloudRequest {
  path: string;
  /** Sent as JSON with POST; without a body the request is a GET. */
  body?: object;
  headers?: Record<string, string>;
}

export async function requestCloud<T>({ path, body, headers }: CloudRequest): Promise<CloudReply<T>> {
  const response = await send({ path, body, headers });
  try {
    return (await response.json()) as CloudReply<T>;
  } catch (error) {
    throw new Refusal(`无法读取云服务的回答：${messageOf(error)}`, { cause: error });
  }
}

/** For reports, whose answer nobody reads. */
export async function reportToCloud(path: string, body: object): Promise<void> {
  const response = await send({ path, body });
  await response.body?.cancel();
}

async function send({ path, body, headers }: CloudRequest): Promise<Response> {
  if (!isConfigured(buildSettings.api)) throw new Refusal('尚未配置云服务');
  const response = await fetch(`${buildSettings.api}${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { ...(body && { 'Content-Type': 'application/json' }), ...headers },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  }).catch((error: unknown) => {
    // "fetch failed" says nothing; its cause does.
    throw new Refusal(`无法连接云服务：${messageOf((error as Error).cause ?? error)}`, { cause: error });
  });
  if (response.ok) return response;
  await response.body?.cancel();
  throw new CloudStatusError(response.status);
}
