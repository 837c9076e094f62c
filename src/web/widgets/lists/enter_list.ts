/** For Tab in a select field: the buttons of its open list come next, and after the last one the field again. */
export function enterList(event: KeyboardEvent): void {
  if (!(event.target instanceof Element) || event.target.ariaExpanded !== 'true') return;
  const list = document.getElementById(event.target.getAttribute('aria-controls') ?? '');
  const first = list?.closest('.el-popper')?.querySelector<HTMLElement>('button:not([tabindex="-1"])');
  if (!first) return;
  event.preventDefault();
  first.focus();
}
