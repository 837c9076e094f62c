/** How every screen reads keys, so that a shortcut means the same everywhere. */

export function isMacPlatform(): boolean {
  return /Mac|iPhone|iPad|iPod/i.test(navigator.platform || navigator.userAgent);
}

/** Command on a Mac and Control elsewhere, without the other one and without Alt. */
export function isPrimaryModifier(event: KeyboardEvent | MouseEvent): boolean {
  if (event.altKey) return false;
  return isMacPlatform() ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
}

/** The code of a key that an input method has taken. */
export const INPUT_METHOD_KEY = 229;

/** The key belongs to a text that an input method is still putting together. */
export function isImeComposing(event: KeyboardEvent): boolean {
  // Some input methods report only this code.
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY;
}

/**
 * Keeps keys to a text that an input method is still putting together: an Escape that ends it closes no dialog. Belongs
 * ahead of all other listeners. A terminal needs to see them, and passes none on.
 */
export function keepToComposition(event: KeyboardEvent): void {
  const { isComposing, target, key, keyCode } = event;
  if (!isComposing || (target instanceof Element && target.closest('.xterm'))) return;
  event.stopImmediatePropagation();
  // The browser would send the form with half a text.
  if (key === 'Enter' && keyCode !== INPUT_METHOD_KEY) event.preventDefault();
}

const EDITABLE =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="textbox"], [role="combobox"], .ace_editor';

/** Keys pressed there are text, not shortcuts. */
export function isEditableTarget(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EDITABLE) !== null;
}

/** Escape that nothing nearer has a use for: no text, no menu and no dialog. */
export function isFreeEscape(event: KeyboardEvent): boolean {
  const { key, repeat, defaultPrevented, target } = event;
  if (key !== 'Escape' || repeat || defaultPrevented || isImeComposing(event)) return false;
  const layers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';
  return !isEditableTarget(target) && !(target instanceof Element && target.closest(layers));
}
