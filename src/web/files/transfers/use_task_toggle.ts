import { nextTick, type Ref } from 'vue';
import { isFreeEscape } from '../../widgets/key_events';

interface TaskToggle {
  controls: Readonly<Ref<{ focus(): void } | null>>;
  isOpen: () => boolean;
  /** Whether the panel's screen is in front. */
  isShown: () => boolean;
  toggle: () => void;
}

/**
 * The handlers for the button of a panel of transfers. Escape closes the panel, and nothing happens on a
 * hidden screen.
 */
export function useTaskToggle({ controls, isOpen, isShown, toggle }: TaskToggle) {
  return {
    toggle(): void {
      if (isShown()) toggle();
    },
    async onKeydown(event: KeyboardEvent): Promise<void> {
      if (!isOpen() || !isShown() || !isFreeEscape(event)) return;
      event.preventDefault();
      event.stopPropagation();
      toggle();
      await nextTick();
      if (isShown()) controls.value?.focus();
    },
  };
}
