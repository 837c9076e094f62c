import { setMaxListeners } from 'node:events';

/**
 * Fires with the first of its signals, and with that one's reason. Declared by `using`, or once it has fired, it is hooked
 * on none of them any more: `AbortSignal.any` leaves something of each call on a signal that lives long, for good.
 */
export function anySignal(...signals: (AbortSignal | undefined)[]): AbortSignal & Disposable {
  const first = new AbortController();
  const hooks = signals.flatMap((signal) => {
    if (!signal) return [];
    const fire = () => {
      letGo();
      first.abort(signal.reason);
    };
    return { signal, fire };
  });
  const letGo = () => {
    for (const { signal, fire } of hooks) signal.removeEventListener('abort', fire);
  };
  for (const { signal, fire } of hooks) {
    if (signal.aborted) {
      fire();
      break;
    }
    // As many as there is work under way.
    setMaxListeners(0, signal);
    signal.addEventListener('abort', fire);
  }
  return Object.assign(first.signal, { [Symbol.dispose]: letGo });
}
