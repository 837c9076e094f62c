/**
 * The first screen comes in several steps, between which the page has nothing to do either; begun there, whatever
 * else there is to load would hold the first terminal up by a tenth of a second.
 */
const FIRST_SCREEN_MS = 500;

/** For what can wait until the first screen stands. */
export function afterFirstScreen(begin: () => void): void {
  setTimeout(() => requestIdleCallback(begin), FIRST_SCREEN_MS);
}
