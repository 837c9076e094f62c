/** What a person sees and can reach with the keys. */

export function isShown(element: Element): boolean {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true });
}

export function canTakeFocus(element: HTMLElement | undefined): element is HTMLElement {
  if (!element || !isShown(element) || element.matches(':disabled')) return false;
  // A dialog that was answered is still there while it fades.
  return !element.closest('[inert], .dialog-fade-leave-active');
}
