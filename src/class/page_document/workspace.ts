import { onLocalIpcInvalidated } from './caller';

/**
 * What the page has open, in a text that only the page reads. It is kept in memory only, since it holds
 * logins.
 */
let state: string | null = null;
let hasCrashed = false;
/** True if the present page shows what the page before it had open. */
let isTakenOver = false;
onLocalIpcInvalidated(() => {
  isTakenOver = false;
});

/** Keeps what the page has open, so that the next page can begin with it, whatever happens to this one. */
export function keepWorkspace(text: string): void {
  state = text;
}

/** Whether the page that has gone had the session in one of its panes. */
export const wasShown = (sessionId: string): boolean => state?.includes(sessionId) ?? false;

/** Call this when the page or the browser has ended by itself. */
export function noteCrash(): void {
  hasCrashed = true;
}

/** Whether there may be sessions that the page doesn't know of, because it is still loading, or locked. */
export const hasUnseenWorkspace = (): boolean => Boolean(state) && !isTakenOver;

/** Gives a new page what the one before had open; null if there was none. A crash is reported only once. */
export function takeOverWorkspace(): { state: string | null; hasCrashed: boolean } {
  const left = { state, hasCrashed };
  hasCrashed = false;
  isTakenOver = true;
  return left;
}
