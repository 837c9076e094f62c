import { callerSignal } from '../class/page_document/caller';
import { LocalError } from '../local/local_error';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';

/** No operation takes more than it names; a page that passes more is refused. */
export type Surplus = [];

/** An operation that gives nothing answers null. */
type Answer<T> = T extends object | string | null ? T : null;

/** How one service tells of a failure: the page gets one of the two texts and a code, never more. */
export interface LocalFailures<Code extends string> {
  /** The operation has failed. */
  failed: string;
  /** The document that asked for it has gone. */
  gone: string;
  codeOf(error: unknown): Code;
  /** Hears of each failure ahead of the answer. */
  log?(error: unknown, code: Code): void;
}

/**
 * The result of one operation on this machine. Nothing is done for a document that has gone, and nothing
 * that was found out reaches another one.
 */
export async function answerLocal<T, Code extends string>(
  context: LocalIpcContext,
  surplus: readonly unknown[],
  { failed, gone, codeOf, log }: LocalFailures<Code>,
  work: (signal: AbortSignal) => T | Promise<T>,
): Promise<ServiceResult<Answer<T>>> {
  let signal: AbortSignal | undefined;
  try {
    signal = callerSignal(context);
    if (surplus.length > 0) throw new LocalError('LOCAL_REQUEST_INVALID');
    const data = await work(signal);
    signal.throwIfAborted();
    return { ok: true, data: (data ?? null) as Answer<T> };
  } catch (error) {
    const code = codeOf(error);
    log?.(error, code);
    if (!signal || signal.aborted) return { ok: false, error: gone, code: 'LOCAL_CALLER_FORBIDDEN' };
    return { ok: false, error: failed, code };
  }
}
