const DEFAULT_INTERVAL = 60;
const LONGEST_INTERVAL = 3600;

/** Whole seconds that a keepalive interval may have. */
export function isSshKeepAliveInterval(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= LONGEST_INTERVAL;
}

/** The page's field and earlier versions give a number's text. */
export function readSeconds(value: unknown): unknown {
  return typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
}

/** Settings files of earlier versions and other devices hold numbers out of range too. */
export function normalizeSshKeepAliveInterval(value: unknown): number {
  const seconds = readSeconds(value);
  return isSshKeepAliveInterval(seconds) ? seconds : DEFAULT_INTERVAL;
}

/** Zero when keepalive is off; only the number 1 switches it on. */
export function getSshKeepAliveIntervalMs(enabled: unknown, interval: unknown): number {
  return enabled === 1 ? normalizeSshKeepAliveInterval(interval) * 1000 : 0;
}
