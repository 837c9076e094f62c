/**
 * The browser asks nobody but the page before it closes a window. So the bridge refuses every close
 * and reports it; the main process then decides, and closes the window itself once it has let go.
 * Only that second time do the page's own `beforeunload` listeners run, and theirs is the last word.
 */
export function holdCloses(report: () => void): { letGo(): void } {
  let leaving = false;
  let released = false;
  // A reload or a link is the page's affair alone. The browser announces it right before it unloads.
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return;
    leaving = true;
    setTimeout(() => {
      leaving = false;
    });
  });
  addEventListener(
    'beforeunload',
    (event) => {
      if (!leaving && !released) {
        event.preventDefault();
        event.stopImmediatePropagation();
        report();
      }
      released = false;
    },
    { capture: true },
  );
  return {
    letGo() {
      released = true;
    },
  };
}
