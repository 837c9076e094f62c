/** How every screen reads keys, so that a shortcut means the same everywhere. */

export function isMacPlatform(): boolean {
  return /Mac|iPhone|iPad|iPod/i.test(navigator.platform || navigator.userAgent);
}

/** Command on a Mac and Control elsewhere, without the other one and without Alt. */
export function isPrimaryModifier(event: KeyboardEvent | MouseEvent): boolean {
  if (event.altKey) return false;
  return isMacPlatform() ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey;
}

/** The key belongs to a text that an input method is still putting together. */
export function isImeComposing(event: KeyboardEvent): boolean {
  // Some input methods report only this code.
  return event.isComposing || event.keyCode === 229;
}

const EDITABLE =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="textbox"], [role="combobox"], .ace_editor';

/** Keys pressed there are text, not shortcuts. */
export function isEditableTarget(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EDITABLE) !== null;
}
