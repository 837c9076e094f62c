import { useLocalStorage } from '@vueuse/core';
import { computed } from 'vue';
import type { MenuItem } from '../widgets/menus/menu_items';

export const isHiddenName = (name: string) => name.startsWith('.');

/** Names that begin with a dot show on servers until somebody hides them: they are what people come for there. */
export function useHiddenFiles() {
  const isShown = useLocalStorage('SERVER_HIDDEN_FILES', true);
  return {
    isShown,
    toggle(): void {
      isShown.value = !isShown.value;
    },
    /** Whoever has just given a file such a name wants to see it. */
    reveal(name: string): void {
      if (isHiddenName(name)) isShown.value = true;
    },
    /** For a pane's toolbar. */
    menuItem: computed(
      (): MenuItem => ({
        value: 'extra:hidden',
        labelKey: isShown.value
          ? 'localWorkspace.files.hideHidden'
          : 'localWorkspace.files.preferences.showHidden',
        image: 'icon-hidden.png',
      }),
    ),
  };
}
