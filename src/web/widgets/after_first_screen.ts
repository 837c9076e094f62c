/**
 * Milliseconds to wait before loading anything else. The first screen is drawn in several steps with idle
 * time between them, and what begins there delays the first terminal by a tenth of a second.
 */
const FIRST_SCREEN_MS = 500;

/** Runs something that can wait until the first screen is drawn. */
export function afterFirstScreen(begin: () => void): void {
  setTimeout(() => requestIdleCallback(begin), FIRST_SCREEN_MS);
}
