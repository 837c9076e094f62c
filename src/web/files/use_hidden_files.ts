import { useLocalStorage } from '@vueuse/core';
import { computed } from 'vue';
import type { MenuItem } from '../widgets/menus/menu_items';

export const isHiddenName = (name: string) => name.startsWith('.');

/**
 * Whether names that begin with a dot are shown. On servers they are until somebody hides them, since people
 * often come for these files.
 */
export function useHiddenFiles() {
  const isShown = useLocalStorage('SERVER_HIDDEN_FILES', true);
  return {
    isShown,
    toggle(): void {
      isShown.value = !isShown.value;
    },
    /** Shows hidden files if this name is one, since whoever has just typed it wants to see the file. */
    reveal(name: string): void {
      if (isHiddenName(name)) isShown.value = true;
    },
    /** The item for the menu of a pane's toolbar. */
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
