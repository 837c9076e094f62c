import { setMaxListeners } from 'node:events';

/**
 * Fires with the first of these signals, and with its reason. It lets go of all of them once it has fired, or at the end
 * of the block that declares it by `using`. `AbortSignal.any` would leave a little of each call on a signal that lives as
 * long as the program.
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
