import { useEventListener } from '@vueuse/core';
import { isAwaited } from './awaited';
import { isShown } from './shown';

/** Told to the window when a dialog opens: no menu stays above it. */
export const DIALOG_OPENS = 'dialogopens';

/** Told to a dialog that has opened and doesn't get the keys. */
export const UNENTERED = 'unentered';

/** An image viewer of the component library covers the window, too. */
const DIALOGS = '.el-dialog, .el-image-viewer__wrapper';

/** Gives the keys to where the dialog begins, or to the dialog itself. A mark "select" is for a text to be replaced. */
export function focusDialog(dialog: HTMLElement): void {
  const marked = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog;
  // The component library's number field puts the mark on its frame, which can't take the focus.
  const start = (marked.matches('.el-input-number') && marked.querySelector('input')) || marked;
  start.focus();
  if (!(start instanceof HTMLInputElement)) return;
  // Nobody can edit a password that they don't see: what is typed replaces it.
  if (start.type === 'password' || start.dataset.autofocus === 'select') start.select();
}

/** The dialog above all else, if it has opened without taking the keys. */
export function findUnentered(): HTMLElement | undefined {
  const layer = (dialog: HTMLElement) =>
    Number((dialog.closest<HTMLElement>('.el-overlay') ?? dialog).style.zIndex);
  const dialogs = [...document.querySelectorAll<HTMLElement>(DIALOGS)].filter(isShown);
  const top = dialogs.sort((one, other) => layer(one) - layer(other)).at(-1);
  return top?.contains(document.activeElement) ? undefined : top;
}

/** For the page's frame: dialogs take the keys and give them back only where the person awaits it. */
export function useDialogFocus(): void {
  // By these events the component library says that a dialog is about to take the focus, and to give it back.
  useEventListener(document, 'focus-trap.focus-after-trapped', keepFromDialog, { capture: true });
  useEventListener(document, 'focus-trap.focus-after-released', keepWhereItIs, { capture: true });
}

function keepFromDialog(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches(DIALOGS)) return;
  if (event.target.contains(document.activeElement)) return;
  if (isAwaited() && !event.target.matches('[data-uninvited]')) return;
  event.preventDefault();
  event.stopPropagation();
  event.target.dispatchEvent(new Event(UNENTERED));
}

/** The person has left the dialog before it closed, or still writes in it and doesn't mean what lies below. */
function keepWhereItIs(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches(DIALOGS)) return;
  const { activeElement, body } = document;
  const isLeft = activeElement !== body && !event.target.contains(activeElement);
  if (isLeft || !isAwaited()) event.preventDefault();
}
