import { useEventListener } from '@vueuse/core';
import { isAwaited } from './awaited';
import { isShown } from './shown';

/** The event on the window when a dialog opens. Menus then close, so that none stays above it. */
export const DIALOG_OPENS = 'dialogopens';

/** The event on a dialog that has opened without getting the focus. */
export const UNENTERED = 'unentered';

/** Everything that covers the window like a dialog, which includes the component kit's image viewer. */
const DIALOGS = '.el-dialog, .el-image-viewer__wrapper';

/**
 * Focuses the element marked `data-autofocus`, or else the dialog itself. The whole text of a one-line field
 * is selected, so that typing replaces it.
 */
export function focusDialog(dialog: HTMLElement): void {
  const marked = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog;
  // The component kit's number field puts the mark on its frame, which can't have the focus.
  const start = (marked.matches('.el-input-number') && marked.querySelector('input')) || marked;
  // The text is selected before the focus comes, so that a field can then select only a part of it.
  if (start instanceof HTMLInputElement) start.select();
  start.focus();
}

/** The topmost dialog, if it has opened without getting the focus. */
export function findUnentered(): HTMLElement | undefined {
  const layer = (dialog: HTMLElement) =>
    Number((dialog.closest<HTMLElement>('.el-overlay') ?? dialog).style.zIndex);
  const dialogs = [...document.querySelectorAll<HTMLElement>(DIALOGS)].filter(isShown);
  const top = dialogs.sort((one, other) => layer(one) - layer(other)).at(-1);
  return top?.contains(document.activeElement) ? undefined : top;
}

/**
 * Use this once in the page's frame. Dialogs then take the focus, and give it back, only when the person
 * expects that.
 */
export function useDialogFocus(): void {
  // The component kit sends these events when a dialog is about to take the focus, and to give it back.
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

/**
 * Leaves the focus where it is if the person has left the dialog before it closed, or is still typing and
 * doesn't mean what lies below.
 */
function keepWhereItIs(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches(DIALOGS)) return;
  const { activeElement, body } = document;
  const isLeft = activeElement !== body && !event.target.contains(activeElement);
  if (isLeft || !isAwaited()) event.preventDefault();
}
