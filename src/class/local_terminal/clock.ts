/** Time as a terminal sees it; a test drives it by hand. */
export interface TerminalClock {
  now(): number;
  /** Gives the way to cancel. */
  schedule(callback: () => void, milliseconds: number): () => void;
}

export const defaultClock: TerminalClock = {
  now: Date.now,
  schedule(callback, milliseconds) {
    const timer = setTimeout(callback, milliseconds).unref();
    return () => clearTimeout(timer);
  },
};
