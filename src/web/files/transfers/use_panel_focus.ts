import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, watch } from 'vue';

/** Whatever had the keys is gone, hidden or disabled. */
export function isFocusLost(): boolean {
  const { activeElement: holder } = document;
  return !holder || holder === document.body || holder.matches(':disabled') || !holder.checkVisibility();
}

/** A panel takes the keys from the button that opens it, and gives them back when it goes. */
export function usePanelFocus(panel: Readonly<Ref<HTMLElement | null>>, isShown: Readonly<Ref<boolean>>) {
  let focusedBefore: Element | null = null;
  const focus = () => panel.value?.focus({ preventScroll: true });

  function giveBack(): void {
    const isLeft = isFocusLost() || panel.value?.contains(document.activeElement);
    if (isLeft && focusedBefore instanceof HTMLElement && focusedBefore.checkVisibility()) {
      focusedBefore.focus();
    }
  }

  /** One that opens by itself, such as after a paste, leaves them to the files. */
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
 * A button that is disabled while its action runs, or goes with it, loses the keys. They come back to the
 * "more" button of the same transfer, where a key too many does nothing, or to the panel if that is gone.
 */
export function useRowFocus(panel: Readonly<Ref<HTMLElement | null>>, rows: () => unknown) {
  const ROW = '[data-task-id]';
  let taskId: string | undefined;
  useEventListener(document, 'focusin', ({ target }) => {
    // A question about the action has them meanwhile.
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
