/** Whether the person can see an element and reach it by keyboard. */

export function isShown(element: Element): boolean {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true });
}

export function canTakeFocus(element: HTMLElement | undefined): element is HTMLElement {
  if (!element || !isShown(element) || element.matches(':disabled')) return false;
  // A dialog that was answered still exists while it fades out.
  return !element.closest('[inert], .dialog-fade-leave-active');
}
