/** Which of the tabs shows once some have closed: if it was one of them, the tab that takes its place. */
export function nextInFront(tabs: { id: string }[], closed: string[], inFront: string): string {
  if (!closed.includes(inFront)) return inFront;
  const left = tabs.filter(({ id }) => !closed.includes(id));
  return (left[tabs.findIndex(({ id }) => id === inFront)] ?? left.at(-1))?.id ?? '';
}
