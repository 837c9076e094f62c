/** In milliseconds: more than a paste takes that comes, and less than the shell waits for one. */
const HUNG_FROM = 1500;

/**
 * While the browser pastes, the page stands still, and for good when the program that has copied has hung. So the
 * shell hears of each paste, and gives up one that doesn't come; the keys that were to follow it go with it.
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
  // By now the text is there. What the page does with a long one is its own time.
  addEventListener('paste', end, { capture: true });
  return {
    begin() {
      since = eventTime();
      tellShell();
      // Not before the browser is done with it.
      setTimeout(end);
    },
  };
}

/** By the clock that tells when a key was pressed. */
const eventTime = () => new Event('now').timeStamp;
