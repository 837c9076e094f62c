import { computed, watch } from 'vue';
import { useConfigStore } from '../stores/config';
import type { MenuItem } from '../widgets/menus/menu_items';
import { useLocalFileState } from './use_local_file_state';

export const isHiddenName = (name: string) => name.startsWith('.');

/** Hidden files are shown on servers where they are shown on this machine, so that the two can be compared. */
export function useHiddenFiles() {
  const memory = useLocalFileState();
  const isShown = computed(() => memory.state.value?.preferences.showHidden === true);
  const config = useConfigStore();
  watch(
    () => config.settingModelOpen,
    (isOpen) => {
      if (!isOpen) void memory.load();
    },
    { immediate: true },
  );
  return {
    isShown,
    toggle: () => memory.showHidden(!isShown.value),
    /** Whoever has just given a file such a name wants to see it. */
    async reveal(name: string): Promise<void> {
      if (isHiddenName(name) && !isShown.value) await memory.showHidden(true);
    },
    /** For a pane's toolbar. */
    menuItem: computed(
      (): MenuItem => ({
        value: 'extra:hidden',
        labelKey: isShown.value
          ? 'localWorkspace.files.hideHidden'
          : 'localWorkspace.files.preferences.showHidden',
        image: 'icon-hidden.png',
        disabled: memory.isBusy.value || !memory.state.value,
      }),
    ),
  };
}
