import { callerSignal } from '../class/page_document/caller';
import { LocalError } from '../local/local_error';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';

/**
 * The type for further arguments, of which there must be none. A call that passes more than the operation
 * names is refused.
 */
export type Surplus = [];

/** An operation without a result answers null. */
type Answer<T> = T extends object | string | null ? T : null;

/** How a service describes its errors. The page only gets one of the two texts and a code. */
export interface LocalFailures<Code extends string> {
  /** The text when the operation has failed. */
  failed: string;
  /** The text when the page document that made the call has gone. */
  gone: string;
  codeOf(error: unknown): Code;
  /** Called for each error, before the answer is given. */
  log?(error: unknown, code: Code): void;
}

/**
 * Answers a call that acts on this machine. Nothing is done for a page document that has gone, and no result
 * reaches another one.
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
