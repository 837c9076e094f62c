const DEFAULT_INTERVAL = 60;
const LONGEST_INTERVAL = 3600;

/** Whether the value is a valid keepalive interval in whole seconds. */
export function isSshKeepAliveInterval(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= LONGEST_INTERVAL;
}

/** Makes a number of a text: the page's field and earlier versions give the seconds as text. */
export function readSeconds(value: unknown): unknown {
  return typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
}

/**
 * Replaces an invalid interval by the default. Settings from earlier versions and other devices may hold
 * numbers out of range.
 */
export function normalizeSshKeepAliveInterval(value: unknown): number {
  const seconds = readSeconds(value);
  return isSshKeepAliveInterval(seconds) ? seconds : DEFAULT_INTERVAL;
}

/** The interval in milliseconds; 0 when keepalive is off. Only the number 1 switches it on. */
export function getSshKeepAliveIntervalMs(enabled: unknown, interval: unknown): number {
  return enabled === 1 ? normalizeSshKeepAliveInterval(interval) * 1000 : 0;
}
