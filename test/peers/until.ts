import { vi } from 'vitest';
import { PATIENCE_MS } from '../patience';

/** Waits until the check passes. */
export const until = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: PATIENCE_MS });
