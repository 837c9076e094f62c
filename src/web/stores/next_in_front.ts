/**
 * The tab to show after some have closed. If the one in front was among them, that is the tab in its place.
 */
export function nextInFront(tabs: { id: string }[], closed: string[], inFront: string): string {
  if (!closed.includes(inFront)) return inFront;
  const left = tabs.filter(({ id }) => !closed.includes(id));
  return (left[tabs.findIndex(({ id }) => id === inFront)] ?? left.at(-1))?.id ?? '';
}
