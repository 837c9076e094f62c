import { nextTick, type Ref, watch } from 'vue';
import { isEditableTarget } from '../../widgets/key_events';

/** A panel that opens takes the keys, unless somebody is typing, and gives them back when it goes. */
export function usePanelFocus(panel: Readonly<Ref<HTMLElement | null>>, isShown: Readonly<Ref<boolean>>) {
  let focusedBefore: Element | null = null;
  const focus = () => panel.value?.focus({ preventScroll: true });

  function giveBack(): void {
    const { activeElement } = document;
    const isLeft = activeElement === document.body || panel.value?.contains(activeElement);
    if (isLeft && focusedBefore instanceof HTMLElement && focusedBefore.checkVisibility()) {
      focusedBefore.focus();
    }
  }

  watch(
    isShown,
    async (shown, before) => {
      if (shown) focusedBefore = document.activeElement;
      await nextTick();
      if (shown !== isShown.value) return;
      if (!shown) {
        if (before) giveBack();
      } else if (!isEditableTarget(document.activeElement)) focus();
    },
    { immediate: true },
  );
  return { focus };
}
