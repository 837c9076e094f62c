const SILENCE_PARTS = 10;

/**
 * Calls `act` after this time without news. The time is counted in parts: if the machine has slept, or the
 * program was held up, only one part is over when it goes on, and news that has arrived meanwhile is heard in
 * time.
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
