const SILENCE_PARTS = 10;

/**
 * Counts in parts. A machine that has slept, or a program that was held up, wakes up to the end of one of
 * them, and then hears what the helper has said meanwhile.
 */
export function afterSilence(limitMs: number, act: () => void): NodeJS.Timeout {
  let parts = 0;
  const timer = setInterval(() => {
    parts += 1;
    if (parts < SILENCE_PARTS) return;
    clearInterval(timer);
    act();
  }, limitMs / SILENCE_PARTS);
  return timer;
}
