/** Shared rules for keys, so that a shortcut means the same on every screen. */

export function isMacPlatform(): boolean {
  return /Mac|iPhone|iPad|iPod/i.test(navigator.platform || navigator.userAgent);
}

/** Whether Command (on a Mac) or Control (elsewhere) is held, without the other one and without Alt. */
export function isPrimaryModifier(event: KeyboardEvent | MouseEvent): boolean {
  if (event.altKey) return false;
  return isMacPlatform() ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
}

/** The key code that browsers report for a key that an input method has taken. */
export const INPUT_METHOD_KEY = 229;

/** Whether the key belongs to text that an input method is still composing. */
export function isImeComposing(event: KeyboardEvent): boolean {
  // Some input methods report only this code.
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY;
}

/**
 * Keeps keys away from everything else while an input method is composing text, so that Escape ends that and
 * closes no dialog. Register this before all other listeners. Terminals need to see these keys, and don't
 * pass them on.
 */
export function keepToComposition(event: KeyboardEvent): void {
  const { isComposing, target, key, keyCode } = event;
  if (!isComposing || (target instanceof Element && target.closest('.xterm'))) return;
  event.stopImmediatePropagation();
  // The browser would submit the form with half a text.
  if (key === 'Enter' && keyCode !== INPUT_METHOD_KEY) event.preventDefault();
}

const EDITABLE =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="textbox"], [role="combobox"], .ace_editor';

/** Whether keys that are pressed here are text, not shortcuts. */
export function isEditableTarget(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EDITABLE) !== null;
}

/** Whether this is an Escape that no text field, menu or dialog around it uses. */
export function isFreeEscape(event: KeyboardEvent): boolean {
  const { key, repeat, defaultPrevented, target } = event;
  if (key !== 'Escape' || repeat || defaultPrevented || isImeComposing(event)) return false;
  const layers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';
  return !isEditableTarget(target) && !(target instanceof Element && target.closest(layers));
}
