import { nextTick, type Ref } from 'vue';
import { isFreeEscape } from '../../widgets/key_events';

interface TaskToggle {
  controls: Readonly<Ref<{ focus(): void } | null>>;
  isOpen: () => boolean;
  /** The screen that it belongs to is in front. */
  isShown: () => boolean;
  toggle: () => void;
}

/** How the button of a panel of transfers answers: not on a parked screen, and to Escape by closing. */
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
