import { onLocalIpcInvalidated } from './caller';

/** In the page's own words, and in memory alone: it holds logins. */
let state: string | null = null;
let hasCrashed = false;
/** The page that is there now shows what the one before it has left. */
let isTakenOver = false;
onLocalIpcInvalidated(() => {
  isTakenOver = false;
});

/** Whatever becomes of the page, the next one begins with what this one had open. */
export function keepWorkspace(text: string): void {
  state = text;
}

/** The page that has gone had the session in one of its panes. */
export const wasShown = (sessionId: string): boolean => state?.includes(sessionId) ?? false;

/** The page, or the browser with it, has ended by itself. */
export function noteCrash(): void {
  hasCrashed = true;
}

/** There may be sessions of which the page can tell nothing: it still loads, or is locked. */
export const hasUnseenWorkspace = (): boolean => Boolean(state) && !isTakenOver;

/** For a page that has just begun, which tells of a crash once. Without a page before it there is no state. */
export function takeOverWorkspace(): { state: string | null; hasCrashed: boolean } {
  const left = { state, hasCrashed };
  hasCrashed = false;
  isTakenOver = true;
  return left;
}
