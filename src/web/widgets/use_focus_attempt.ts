import { onBeforeUnmount, onDeactivated } from 'vue';

/** A menu may need some frames until it stands; after this many it isn't coming. */
const ATTEMPTS = 30;

/**
 * Gives the focus to an element as soon as it can take it, if possible at once: the next key may be on its way, and would
 * reach whoever had the focus before. A new attempt replaces the one before.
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
