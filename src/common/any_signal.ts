import { setMaxListeners } from 'node:events';

/**
 * Returns a signal that fires with the first of these signals and has its reason. It removes its listeners
 * after that, or at the end of the block that declares it by `using`. `AbortSignal.any` would leave something
 * behind on a signal that lives as long as the program, at each call.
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
    // The signal may have as many listeners as there are tasks under way, so their number isn't limited.
    setMaxListeners(0, signal);
    signal.addEventListener('abort', fire);
  }
  return Object.assign(first.signal, { [Symbol.dispose]: letGo });
}
