/**
 * A paste that takes longer than this many milliseconds hangs. A normal one is quicker, and the shell waits
 * longer.
 */
const HUNG_FROM = 1500;

/**
 * While the browser pastes, the page stands still, and for ever if the program from which the text was copied
 * has hung. So the shell is told of each paste, and cancels one that doesn't come. Keys that were pressed
 * meanwhile are dropped with it.
 */
export function watchPastes(tellShell: () => void): { begin(): void } {
  let since: number | undefined;
  let gaveUpAt = 0;

  const end = () => {
    const now = eventTime();
    if (since !== undefined && now - since > HUNG_FROM) gaveUpAt = now;
    since = undefined;
  };
  addEventListener(
    'keydown',
    (event) => {
      end();
      if (event.timeStamp > gaveUpAt) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
  // The text has arrived. The time that the page takes to handle a long one doesn't count.
  addEventListener('paste', end, { capture: true });
  return {
    begin() {
      since = eventTime();
      tellShell();
      // This runs only after the browser has finished the paste.
      setTimeout(end);
    },
  };
}

/** The time on the clock that key events use. */
const eventTime = () => new Event('now').timeStamp;
