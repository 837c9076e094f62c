import { anySignal } from '../common/any_signal';
import { untilAborted } from '../common/until_aborted';
import type { LocalErrorCode } from '../types/local_error_code';
import { LocalError } from './local_error';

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
  const timer = setTimeout(() => limit.abort(new LocalError(code)), milliseconds).unref();
  using signal = anySignal(caller, limit.signal);
  try {
    return await untilAborted(
      signal,
      work(signal, () => void timer.refresh()),
    );
  } finally {
    clearTimeout(timer);
  }
}
