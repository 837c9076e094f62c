const MINUTE = 60_000;

/** Whether somebody is looking at the page. */
export function isAttended(): boolean {
  return document.visibilityState === 'visible' && document.hasFocus();
}

/**
 * Calls `onReturn` when somebody comes back to the page, and `everyMinute` while they stay. Gives the
 * function that stops it.
 */
export function watchAttention(hooks: { onReturn(): void; everyMinute(): void }): () => void {
  const listeners = new AbortController();
  const onReturn = () => {
    if (document.visibilityState === 'visible') hooks.onReturn();
  };
  window.addEventListener('focus', onReturn, { signal: listeners.signal });
  document.addEventListener('visibilitychange', onReturn, { signal: listeners.signal });
  const timer = setInterval(() => {
    if (isAttended()) hooks.everyMinute();
  }, MINUTE);
  return () => {
    listeners.abort();
    clearInterval(timer);
  };
}
