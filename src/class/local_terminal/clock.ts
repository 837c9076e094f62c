/** The clock that terminals use, so that a test can put its own in place. */
export interface TerminalClock {
  now(): number;
  /** Gives a function that cancels the callback. */
  schedule(callback: () => void, milliseconds: number): () => void;
}

export const defaultClock: TerminalClock = {
  now: Date.now,
  schedule(callback, milliseconds) {
    const timer = setTimeout(callback, milliseconds).unref();
    return () => clearTimeout(timer);
  },
};
