const DEFAULT_INTERVAL = 60;
const LONGEST_INTERVAL = 3600;

/** Whole seconds that a keepalive interval may have. */
export function isSshKeepAliveInterval(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= LONGEST_INTERVAL;
}

/** Settings files of earlier versions and other devices hold texts and numbers out of range. */
export function normalizeSshKeepAliveInterval(value: unknown): number {
  const seconds = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return isSshKeepAliveInterval(seconds) ? seconds : DEFAULT_INTERVAL;
}

/** Zero when keepalive is off; only the number 1 switches it on. */
export function getSshKeepAliveIntervalMs(enabled: unknown, interval: unknown): number {
  return enabled === 1 ? normalizeSshKeepAliveInterval(interval) * 1000 : 0;
}
