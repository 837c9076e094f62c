import { vi } from 'vitest';

/** Waits until the check passes; its time only ends a test that would never pass, also on a busy machine. */
export const until = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, { timeout: 15_000 });
