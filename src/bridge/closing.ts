/**
 * Before it closes a window, the browser asks only the page. So the bridge refuses every close and reports
 * it. The main process then decides, and closes the window itself after calling `letGo`. Only that second
 * time do the page's own `beforeunload` listeners run, and they decide.
 */
export function holdCloses(report: () => void): { letGo(): void } {
  let leaving = false;
  let released = false;
  // A reload or a link only concerns the page. The browser announces it right before it unloads the page.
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
