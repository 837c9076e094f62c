import type { LocalErrorCode } from '../../types/local_error_code';
import { LocalProfileError } from './checks';

/**
 * What `work` gives, or at once the signal's reason when nobody waits for it any more. A call on a dead
 * network drive never returns; its late outcome is dropped.
 */
export async function untilAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  let leave = () => {};
  const aborted = new Promise<never>((_, reject) => {
    leave = () => reject(signal.reason);
  });
  signal.addEventListener('abort', leave);
  if (signal.aborted) leave();
  try {
    return await Promise.race([aborted, work]);
  } finally {
    signal.removeEventListener('abort', leave);
  }
}

/**
 * Like `untilAborted`, with a time limit. `work` hears of the caller's end and of the limit by one signal, and puts the
 * limit off whenever it can tell that it goes on.
 */
export async function withDeadline<T>(
  caller: AbortSignal,
  milliseconds: number,
  work: (signal: AbortSignal, putOff: () => void) => Promise<T>,
  code: LocalErrorCode = 'LOCAL_OPERATION_TIMEOUT',
): Promise<T> {
  caller.throwIfAborted();
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new LocalProfileError(code)), milliseconds).unref();
  const signal = AbortSignal.any([caller, limit.signal]);
  try {
    return await untilAborted(
      signal,
      work(signal, () => void timer.refresh()),
    );
  } finally {
    clearTimeout(timer);
  }
}
