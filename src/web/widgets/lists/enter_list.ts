/**
 * Handles Tab in a select field, so that it leads to the buttons in the open list and after the last one back
 * to the field.
 */
export function enterList(event: KeyboardEvent): void {
  if (!(event.target instanceof Element) || event.target.ariaExpanded !== 'true') return;
  const list = document.getElementById(event.target.getAttribute('aria-controls') ?? '');
  const first = list?.closest('.el-popper')?.querySelector<HTMLElement>('button:not([tabindex="-1"])');
  if (!first) return;
  event.preventDefault();
  first.focus();
}
