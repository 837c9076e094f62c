import { onBeforeUnmount, onDeactivated } from 'vue';

/** A menu may need some frames until it stands; after this many it isn't coming. */
const ATTEMPTS = 30;

/** Gives the focus to an element as soon as it can take it. A new attempt replaces the one before. */
export function useFocusAttempt() {
  let frame = 0;

  function focusSoon(find: () => HTMLElement | undefined, attempts = ATTEMPTS): void {
    cancel();
    if (attempts === 0) return;
    frame = requestAnimationFrame(() => {
      const target = find();
      target?.focus();
      if (!target || document.activeElement !== target) focusSoon(find, attempts - 1);
    });
  }

  function cancel(): void {
    cancelAnimationFrame(frame);
  }

  onDeactivated(cancel);
  onBeforeUnmount(cancel);
  return { focusSoon, cancel };
}
