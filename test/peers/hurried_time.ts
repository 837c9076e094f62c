import { onTestFinished, vi } from 'vitest';

/**
 * From now on, and until the test is over, twenty seconds pass in each one for whoever waits in this thread. Servers, lines
 * and the program's other threads keep their own time. Gives the way to end it sooner.
 */
export function hurryTime(): () => void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const clock = setInterval(() => vi.advanceTimersByTime(1000), 50);
  const end = () => {
    clearInterval(clock);
    vi.useRealTimers();
  };
  onTestFinished(end);
  return end;
}
