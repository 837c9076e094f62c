import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, watch } from 'vue';

/** Whether the element that had the keyboard focus is gone, hidden or disabled. */
export function isFocusLost(): boolean {
  const { activeElement: holder } = document;
  return !holder || holder === document.body || holder.matches(':disabled') || !holder.checkVisibility();
}

/** Moves the keyboard focus into a panel when its button opens it, and back when the panel goes. */
export function usePanelFocus(panel: Readonly<Ref<HTMLElement | null>>, isShown: Readonly<Ref<boolean>>) {
  let focusedBefore: Element | null = null;
  const focus = () => panel.value?.focus({ preventScroll: true });

  function giveBack(): void {
    const isLeft = isFocusLost() || panel.value?.contains(document.activeElement);
    if (isLeft && focusedBefore instanceof HTMLElement && focusedBefore.checkVisibility()) {
      focusedBefore.focus();
    }
  }

  /**
   * Whether the panel's button opened it. A panel that opens by itself, such as after a paste, leaves the
   * focus to the files.
   */
  function isAskedFor(): boolean {
    return document.activeElement?.getAttribute('aria-controls') === panel.value?.id;
  }

  watch(
    isShown,
    async (shown, before) => {
      if (shown) focusedBefore = document.activeElement;
      await nextTick();
      if (shown !== isShown.value) return;
      if (!shown) {
        if (before) giveBack();
      } else if (isAskedFor()) focus();
    },
    { immediate: true },
  );
  return { focus };
}

/**
 * Finds the keyboard focus again when it is lost with a button that goes, or is disabled while its action
 * runs. It moves to the "more" button of the same transfer, where a key too many does no harm, or to the
 * panel if that button is gone.
 */
export function useRowFocus(panel: Readonly<Ref<HTMLElement | null>>, rows: () => unknown) {
  const ROW = '[data-task-id]';
  let taskId: string | undefined;
  useEventListener(document, 'focusin', ({ target }) => {
    // While a question about the action has the focus, the transfer stays noted.
    if (!(target instanceof Element) || target.closest('[role="dialog"]')) return;
    const row = panel.value?.contains(target) ? target.closest<HTMLElement>(ROW) : undefined;
    taskId = row?.dataset.taskId;
  });
  watch(
    rows,
    () => {
      if (taskId === undefined || !isFocusLost()) return;
      const all = [...(panel.value?.querySelectorAll<HTMLElement>(ROW) ?? [])];
      const row = all.find((one) => one.dataset.taskId === taskId);
      if (row) [...row.querySelectorAll<HTMLElement>('.actions button:enabled')].at(-1)?.focus();
      else panel.value?.focus({ preventScroll: true });
    },
    { flush: 'post' },
  );
}
