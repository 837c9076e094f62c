import { onBeforeUnmount, onDeactivated } from 'vue';

/** How many frames to wait for a menu. If it isn't there by then, it won't come. */
const ATTEMPTS = 30;

/**
 * Focuses an element as soon as that is possible, if it can at once: the next key may be on its way, and
 * would reach whatever had the focus before. A new attempt replaces the last one.
 */
export function useFocusAttempt() {
  let frame = 0;

  function focusSoon(find: () => HTMLElement | undefined, attempts = ATTEMPTS): void {
    cancel();
    const target = find();
    target?.focus();
    if ((target && document.activeElement === target) || attempts === 0) return;
    frame = requestAnimationFrame(() => focusSoon(find, attempts - 1));
  }

  function cancel(): void {
    cancelAnimationFrame(frame);
  }

  onDeactivated(cancel);
  onBeforeUnmount(cancel);
  return { focusSoon, cancel };
}
